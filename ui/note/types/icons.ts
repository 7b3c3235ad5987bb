import {
  BookMarked,
  BookOpen,
  Calendar,
  Captions,
  Carrot,
  ChefHat,
  File,
  FileArchive,
  FileCode,
  FileQuestionMark,
  FileText,
  FileType,
  Flame,
  Folder,
  Globe,
  type IconNode,
  Image,
  ListChecks,
  Mail,
  Music,
  NotebookPen,
  PenTool,
  Presentation,
  Shapes,
  Sheet,
  ShoppingCart,
  Utensils,
  Video,
  Workflow,
} from "lucide";
import { escapeMarkup } from "../../../shared/escape-markup";
import { normalizeHexColor } from "../properties/color";
import { ownValue, recordFrom } from "../properties/plain-data";
import { parseIconReference } from "./icon-reference";

const DRAWINGS: Readonly<Record<string, IconNode>> = {
  // Note types
  note: FileText,
  task: ListChecks,
  habit: Flame,
  journal: NotebookPen,
  flashcard: BookOpen,
  event: Calendar,
  recipe: ChefHat,
  meal: Utensils,
  menu: BookMarked,
  "shopping-list": ShoppingCart,
  ingredient: Carrot,
  canvas: Workflow,
  drawing: Shapes,
  ink: PenTool,
  email: Mail,
  // Other files
  asset: File,
  unknown: FileQuestionMark,
  folder: Folder,
  pdf: FileType,
  image: Image,
  video: Video,
  audio: Music,
  transcript: Captions,
  document: FileText,
  spreadsheet: Sheet,
  presentation: Presentation,
  archive: FileArchive,
  web: Globe,
  code: FileCode,
};

const SHAPES: Readonly<Record<string, string>> = recordFrom(
  Object.entries(DRAWINGS).map(([name, shapes]) => [
    name,
    shapes
      .map(([tag, attributes]) => `<${tag}${attributesOf(attributes as Record<string, string | number>)}/>`)
      .join(""),
  ]),
);

/** The application's own icons, by the name that a reference holds. */
export const BUILTIN_ICON_NAMES: readonly string[] = Object.keys(SHAPES);

export function isIconName(name: string): boolean {
  return name in SHAPES;
}

/** Finds the SVG shapes of an icon of the icon set, once they are loaded. */
export type VectorIconSource = (name: string) => string | undefined;
let vectorIcons: VectorIconSource = () => undefined;

/** Lets references to the icon set be drawn from now on. Until then they show as a plain file. */
export function provideVectorIcons(source: VectorIconSource): void {
  vectorIcons = source;
}

/** The markup of one of the application's own icons, in the given hex colour or that of the text around it. */
export function renderIcon(name: string, size = 14, color?: unknown): string {
  return svg(ownValue(SHAPES, name) ?? SHAPES["asset"]!, size, color);
}

/** The markup of any icon reference. It says nothing to a screen reader. */
export function renderIconRef(reference: unknown, size = 14, color?: unknown): string {
  const icon = parseIconReference(reference);
  if (icon?.kind === "emoji") return emoji(icon.text, size);
  const shapes = icon?.kind === "lucide" ? vectorIcons(icon.name) : undefined;
  return shapes ? svg(shapes, size, color) : renderIcon(icon?.kind === "builtin" ? icon.name : "asset", size, color);
}

function svg(shapes: string, size: number, color: unknown): string {
  const attributes = attributesOf({
    class: "type-icon",
    width: pixels(size),
    height: pixels(size),
    viewBox: "0 0 24 24",
    fill: "none",
    stroke: normalizeHexColor(color) ?? "currentColor",
    "stroke-width": size >= 24 ? 1.5 : 1.75,
    "stroke-linecap": "round",
    "stroke-linejoin": "round",
    "aria-hidden": "true",
  });
  return `<svg${attributes}>${shapes}</svg>`;
}

/** An emoji in the same box as the other icons. Attributes instead of styles, which the page's policy forbids. */
function emoji(text: string, size: number): string {
  const box = attributesOf({
    class: "type-icon type-icon--emoji",
    width: pixels(size),
    height: pixels(size),
    viewBox: "0 0 24 24",
    "aria-hidden": "true",
  });
  const place = attributesOf({
    x: 12,
    y: 12,
    "font-size": 20,
    "text-anchor": "middle",
    "dominant-baseline": "central",
  });
  return `<svg${box}><text${place}>${escapeMarkup(text)}</text></svg>`;
}

function pixels(size: number): number {
  return Number.isFinite(size) && size > 0 ? size : 14;
}

function attributesOf(attributes: Readonly<Record<string, string | number>>): string {
  return Object.entries(attributes)
    .map(([name, value]) => ` ${name}="${escapeMarkup(String(value))}"`)
    .join("");
}
