import { type Extension, Prec } from "@codemirror/state";
import { type Command, type KeyBinding, keymap } from "@codemirror/view";
import { isWindowKey } from "./window-keys";

/** Binds the keys of a text editor, but leaves those alone that are shortcuts of the window when they are pressed. */
export function textKeymap(bindings: readonly KeyBinding[]): Extension {
  const bound: KeyBinding[] = [];
  const stopped: KeyBinding[] = [];
  for (const binding of bindings) {
    const { key, run, shift, preventDefault } = binding;
    // No shortcut is a key alone.
    if (!key?.includes("-")) {
      bound.push(binding);
      continue;
    }
    const commands = (change: (command: Command, name: string) => Command) => ({
      ...(run && { run: change(run, key) }),
      ...(shift && { shift: change(shift, `Shift-${key}`) }),
    });
    const unlessTaken = commands((command, name) => (view) => !isWindowKey(name) && command(view));
    bound.push({ ...binding, preventDefault: false, ...unlessTaken });
    // What a browser does with these is never wanted, also when no command has a use for them.
    if (preventDefault)
      stopped.push({ ...binding, preventDefault: false, ...commands((_, name) => () => !isWindowKey(name)) });
  }
  return [keymap.of(bound), Prec.lowest(keymap.of(stopped))];
}
