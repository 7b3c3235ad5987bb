import type { IconNode } from "lucide";
import { escapeMarkup } from "../../../shared/escape-markup";
import { emojiReference, isEmoji, parseIconReference, setIconReference } from "../../note/types/icon-reference";
import { provideVectorIcons } from "../../note/types/icons";
import { wordsForIcon } from "./icon-words";

/** One icon to choose. */
export interface IconEntry {
  /** What notes, types and options store. */
  readonly ref: string;
  readonly label: string;
  /** Further words that find it, parted by blanks. */
  readonly keywords: string;
}

export interface EmojiEntry extends IconEntry {
  readonly text: string;
  /** The number of its group in the Unicode order. */
  readonly group: number;
}

/** Told on the document once icons of a kind can be drawn; the detail names the kind. */
export const ICONS_AVAILABLE = "quimbel:icons-available";

/** Systems draw newer ones as boxes. */
const NEWEST_EMOJI_VERSION = 15.1;
/** Skin tones and hair styles, which are no emoji on their own. */
const COMPONENT_GROUP = 2;

/** Keeps what was loaded. A failure is forgotten, so that the next call tries again. */
function loadOnce<T>(load: () => Promise<T>): () => Promise<T> {
  let result: Promise<T> | null = null;
  return () => {
    result ??= load().catch((error: unknown) => {
      result = null;
      throw error;
    });
    return result;
  };
}

let hasIconSet = false;

/** All icons of the icon set. From then on references to them are drawn. */
export const loadIconSet: () => Promise<readonly IconEntry[]> = loadOnce(async () => {
  const { icons } = await import("./icon-set");
  const drawings = icons as unknown as Readonly<Record<string, IconNode>>;
  const names = new Map<IconNode, string[]>();
  for (const [name, drawing] of Object.entries(drawings)) {
    const known = names.get(drawing);
    if (known) known.push(name);
    else names.set(drawing, [name]);
  }
  const shapes = new Map<string, string | undefined>();
  provideVectorIcons((name) => {
    if (!shapes.has(name)) {
      const exportName = exportNameOf(name);
      shapes.set(name, Object.hasOwn(drawings, exportName) ? shapesOf(drawings[exportName]!) : undefined);
    }
    return shapes.get(name);
  });
  const entries = [...names.values()].map(describeSetIcon).sort((a, b) => (a.ref < b.ref ? -1 : 1));
  hasIconSet = true;
  document.dispatchEvent(new CustomEvent(ICONS_AVAILABLE, { detail: "set" }));
  return Object.freeze(entries);
});

export function isIconSetLoaded(): boolean {
  return hasIconSet;
}

/** Loads the icon set if any of the references needs it. */
export async function ensureIconsLoaded(references: readonly unknown[]): Promise<void> {
  if (hasIconSet) return;
  if (references.some((reference) => parseIconReference(reference)?.kind === "lucide")) await loadIconSet();
}

/** The set gives some icons several names. The longest says most, the others find it, too. */
function describeSetIcon(exportNames: readonly string[]): IconEntry {
  const [name = "", ...others] = exportNames.map(iconNameOf).sort((a, b) => b.length - a.length || (a < b ? -1 : 1));
  const label = name.replaceAll("-", " ");
  return Object.freeze({
    ref: setIconReference(name),
    label: label.charAt(0).toUpperCase() + label.slice(1),
    keywords: `${others.join(" ").replaceAll("-", " ")} ${wordsForIcon(name)}`.trim(),
  });
}

/** "arrow-down-0-1" is exported as "ArrowDown01". */
function exportNameOf(name: string): string {
  return name
    .split("-")
    .map((part) => part.charAt(0).toUpperCase() + part.slice(1))
    .join("");
}

function iconNameOf(exportName: string): string {
  return exportName
    .replace(/(?<=\d)X(?=\d)/g, "x")
    .replace(/(?<=[a-z])(?=[A-Z])|(?<=[A-Za-z])(?<!\dx)(?=\d)|(?<=\d)(?=[A-Z])|(?<=[A-Z])(?=[A-Z])/g, "-")
    .replace(/^(Arrow-(?:Down|Up)-\d)(\d)$/, "$1-$2")
    .replace(/-(Az|Za)$/, (_, letters: string) => `-${letters[0]}-${letters[1]}`)
    .toLowerCase();
}

const ELEMENTS = new Set(["path", "circle", "ellipse", "line", "polygon", "polyline", "rect"]);
const ATTRIBUTES = new Set("d cx cy r rx ry x y x1 y1 x2 y2 width height points fill transform opacity".split(" "));

function shapesOf(drawing: IconNode): string | undefined {
  const markup = drawing
    .filter(([element]) => ELEMENTS.has(element))
    .map(([element, attributes]) => {
      const written = Object.entries(attributes)
        .filter(([name]) => ATTRIBUTES.has(name))
        .map(([name, value]) => ` ${name}="${escapeMarkup(String(value))}"`);
      return `<${element}${written.join("")}/>`;
    });
  return markup.join("") || undefined;
}

/** All emoji that can be chosen, in the order of Unicode. */
export const loadEmoji: () => Promise<readonly EmojiEntry[]> = loadOnce(async () => {
  const { default: emoji } = await import("emojibase-data/en/data.json");
  const shown = emoji.filter(
    ({ group, version, emoji: text }) =>
      typeof group === "number" && group !== COMPONENT_GROUP && version <= NEWEST_EMOJI_VERSION && isEmoji(text),
  );
  const entries = shown
    .sort((a, b) => (a.order ?? 0) - (b.order ?? 0))
    .map(({ emoji: text, label, tags, group }) =>
      Object.freeze({
        text,
        ref: emojiReference(text),
        label: label.charAt(0).toUpperCase() + label.slice(1),
        keywords: (tags ?? []).join(" "),
        group: group!,
      }),
    );
  document.dispatchEvent(new CustomEvent(ICONS_AVAILABLE, { detail: "emoji" }));
  return Object.freeze(entries);
});
