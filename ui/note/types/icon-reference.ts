// Icon references stand in notes, note types and list options, so their forms are fixed for good.

const SET_PREFIX = "lucide:";
const EMOJI_PREFIX = "emoji:";
const SET_ICON_NAME = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;
/** Given as a text, because the compiler's target doesn't know the flag that takes several characters as one emoji. */
const ONE_EMOJI_PATTERN = "^\\p{RGI_Emoji}$";
let oneEmoji: RegExp | undefined;
/** The emoji of a single character. */
const PLAIN_EMOJI = /^(?![#*\d\p{Regional_Indicator}])\p{Emoji}$/u;

export type IconReference =
  /** An icon of the icon set, whose drawings load on first use. */
  | { readonly kind: "lucide"; readonly name: string; readonly ref: string }
  | { readonly kind: "emoji"; readonly text: string; readonly ref: string }
  /** One of the application's own icons. */
  | { readonly kind: "builtin"; readonly name: string; readonly ref: string };

/** Takes a stored icon apart; null when the value names none. */
export function parseIconReference(value: unknown): IconReference | null {
  const ref = typeof value === "string" ? value.trim() : "";
  if (ref === "") return null;
  if (ref.startsWith(SET_PREFIX)) {
    const name = ref.slice(SET_PREFIX.length);
    return SET_ICON_NAME.test(name) ? { kind: "lucide", name, ref } : null;
  }
  if (ref.startsWith(EMOJI_PREFIX)) {
    const text = ref.slice(EMOJI_PREFIX.length);
    return isEmoji(text) ? { kind: "emoji", text, ref } : null;
  }
  return { kind: "builtin", name: ref, ref };
}

export function setIconReference(name: string): string {
  return SET_PREFIX + name;
}

export function emojiReference(emoji: string): string {
  return EMOJI_PREFIX + emoji;
}

/** Whether a text is one emoji. Some sources leave out the mark that asks for the coloured form. */
export function isEmoji(text: string): boolean {
  if (PLAIN_EMOJI.test(text)) return true;
  // Reading the pattern takes longer than a frame, so it waits for the first text that needs it.
  oneEmoji ??= new RegExp(ONE_EMOJI_PATTERN, "v");
  return oneEmoji.test(text) || oneEmoji.test(`${text}\ufe0f`);
}
