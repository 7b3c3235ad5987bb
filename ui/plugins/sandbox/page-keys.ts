import type { Disposable } from "../../records/plugin-api/method-types";
import { type KeyPress, pressesOf } from "../../shell/shortcuts/combos";
import type { ShortcutRegistry } from "../../shell/shortcuts/shortcut-registry";

/** What a page in a cage tells of a key, beside the combination. */
type PagePress = KeyPress & Pick<KeyboardEvent, "key" | "repeat">;

/** Closes tabs wherever the focus is, whatever else has been given keys. */
const CLOSE_TAB = "Mod+W";

/**
 * A page in a cage gets all keys while it has the focus. Those that start something in the application come back from
 * there, as if they had been pressed at the page's frame.
 */
export class PageKeys {
  constructor(private readonly shortcuts: Pick<ShortcutRegistry, "list" | "subscribe">) {}

  /** The port is for the page's own bootstrap: no other code may press keys here. */
  connect(frame: HTMLElement): Disposable & { readonly port: MessagePort } {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = ({ data }: MessageEvent<PagePress>) => {
      frame.dispatchEvent(new KeyboardEvent("keydown", { ...data, bubbles: true, cancelable: true }));
    };
    const tell = () => port1.postMessage(this.presses());
    tell();
    const unsubscribe = this.shortcuts.subscribe(tell);
    return {
      port: port2,
      dispose() {
        unsubscribe();
        port1.close();
      },
    };
  }

  /** As the bootstrap names them. */
  private presses(): Readonly<Record<string, true>> {
    const combos = [CLOSE_TAB, ...this.shortcuts.list().flatMap(({ combo }) => combo ?? [])];
    const names = combos.flatMap(pressesOf).map(({ code, ctrlKey, altKey, shiftKey, metaKey }) => {
      return `${code} ${ctrlKey} ${altKey} ${shiftKey} ${metaKey}`;
    });
    return Object.fromEntries(names.map((name) => [name, true]));
  }
}
