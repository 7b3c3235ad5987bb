let isTaken: (combo: string) => boolean = () => false;

/** Names who knows which key combinations are the window's shortcuts now, written as in "Mod+Shift+F". */
export function installWindowKeys(hasCombo: (combo: string) => boolean): void {
  isTaken = hasCombo;
}

const ORDER = ["Mod", "Alt", "Shift"];

/** Whether a key is a shortcut of the window now. The key is written as text editors do, as in "Shift-Mod-f". */
export function isWindowKey(key: string): boolean {
  const parts = key.split(/-(?=.)/);
  const name = parts.pop()!;
  const modifiers = parts
    .map((part) => (part === "Ctrl" ? "Mod" : part))
    .sort((a, b) => ORDER.indexOf(a) - ORDER.indexOf(b));
  const combo = [...modifiers, name.length === 1 ? name.toUpperCase() : name].join("+");
  // Ctrl and Alt together are a combination of their own.
  return isTaken(combo) || isTaken(combo.replace(/^Mod\+Alt/, "Ctrl+Alt"));
}
