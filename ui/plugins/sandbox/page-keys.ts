import type { Disposable } from "../../records/plugin-api/method-types";
import { type KeyCombo, type KeyPress, pressesOf } from "../../shell/shortcuts/combos";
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
  constructor(private readonly shortcuts: Pick<ShortcutRegistry, "list" | "subscribe" | "usualLettersOf">) {}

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

  /** As the bootstrap names them, with the characters that the registry gives for a press that may be text. */
  private presses(): Readonly<Record<string, true | string>> {
    const named = (combo: KeyCombo, usual: string | null) =>
      pressesOf(combo).map(({ code, ctrlKey, altKey, shiftKey, metaKey }) => {
        return [`${code} ${ctrlKey} ${altKey} ${shiftKey} ${metaKey}`, usual ?? true] as const;
      });
    const actions = this.shortcuts.list().flatMap(({ id, combo }) => {
      return combo ? named(combo, this.shortcuts.usualLettersOf(id)) : [];
    });
    return Object.fromEntries([...actions, ...named(CLOSE_TAB, null)]);
  }
}
