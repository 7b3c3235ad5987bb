import {
  Archive,
  ArrowDown,
  ArrowLeft,
  ArrowRight,
  ArrowUp,
  ArrowUpDown,
  Bell,
  BookOpen,
  Bot,
  Calendar,
  Captions,
  ChartNoAxesGantt,
  Check,
  ChevronDown,
  ChevronLeft,
  ChevronRight,
  ChevronUp,
  CircleAlert,
  CircleCheck,
  CircleQuestionMark,
  Clock,
  Copy,
  Download,
  Ellipsis,
  ExternalLink,
  Eye,
  EyeOff,
  File,
  FilePlus,
  Files,
  FileText,
  Flame,
  Folder,
  FolderOpen,
  FolderPlus,
  Funnel,
  GripVertical,
  Hash,
  History,
  type IconNode,
  Image,
  Inbox,
  Info,
  LayoutGrid,
  Link,
  List,
  ListChecks,
  Lock,
  LockOpen,
  Maximize2,
  Minimize2,
  Moon,
  NotebookPen,
  Palette,
  PanelLeft,
  PanelRight,
  Pencil,
  PenTool,
  PictureInPicture2,
  Pin,
  PinOff,
  Play,
  Plus,
  Puzzle,
  RefreshCw,
  Search,
  Settings,
  Shapes,
  Share2,
  SlidersHorizontal,
  Sparkles,
  SquarePlus,
  Star,
  Sun,
  TableOfContents,
  Tag,
  Trash2,
  TriangleAlert,
  Undo2,
  Upload,
  Utensils,
  Workflow,
  X,
  ZoomIn,
  ZoomOut,
} from "lucide";

/** One glyph for one meaning: the same act looks the same on every page. */
const ICONS = {
  // Acts
  add: Plus,
  archive: Archive,
  close: X,
  copy: Copy,
  delete: Trash2,
  download: Download,
  edit: Pencil,
  filter: Funnel,
  floating: PictureInPicture2,
  link: Link,
  lock: Lock,
  maximize: Maximize2,
  more: Ellipsis,
  "new-tab": SquarePlus,
  "open-outside": ExternalLink,
  pin: Pin,
  play: Play,
  refresh: RefreshCw,
  restore: Minimize2,
  search: Search,
  share: Share2,
  sort: ArrowUpDown,
  sparkles: Sparkles,
  undo: Undo2,
  unlock: LockOpen,
  unpin: PinOff,
  upload: Upload,
  "zoom-in": ZoomIn,
  "zoom-out": ZoomOut,
  // Direction and state
  "arrow-down": ArrowDown,
  "arrow-left": ArrowLeft,
  "arrow-right": ArrowRight,
  "arrow-up": ArrowUp,
  check: Check,
  "chevron-down": ChevronDown,
  "chevron-left": ChevronLeft,
  "chevron-right": ChevronRight,
  "chevron-up": ChevronUp,
  drag: GripVertical,
  error: CircleAlert,
  favourite: Star,
  help: CircleQuestionMark,
  hide: EyeOff,
  info: Info,
  show: Eye,
  success: CircleCheck,
  warning: TriangleAlert,
  // Things
  ai: Bot,
  board: LayoutGrid,
  calendar: Calendar,
  canvas: Workflow,
  captions: Captions,
  drawing: Shapes,
  file: File,
  files: Files,
  flashcards: BookOpen,
  folder: Folder,
  "folder-open": FolderOpen,
  habits: Flame,
  history: History,
  image: Image,
  "import-routines": ChartNoAxesGantt,
  inbox: Inbox,
  ink: PenTool,
  journal: NotebookPen,
  list: List,
  meals: Utensils,
  "new-file": FilePlus,
  "new-folder": FolderPlus,
  note: FileText,
  options: SlidersHorizontal,
  contents: TableOfContents,
  "panel-left": PanelLeft,
  "panel-right": PanelRight,
  plugin: Puzzle,
  reminder: Bell,
  settings: Settings,
  tag: Tag,
  tasks: ListChecks,
  theme: Palette,
  "theme-dark": Moon,
  "theme-light": Sun,
  time: Clock,
  topic: Hash,
} as const satisfies Record<string, IconNode>;

export type IconName = keyof typeof ICONS;

/** The icon that a plug-in names, or the one that all plug-ins have. */
export function pluginIcon(name: string | undefined): IconName {
  return name !== undefined && Object.hasOwn(ICONS, name) ? (name as IconName) : "plugin";
}

const SVG = "http://www.w3.org/2000/svg";

/**
 * Draws an icon in the colour of the text around it, 16 pixels wide at the usual size of text. Takes a name of the list above or, for a
 * glyph that one page alone needs, an icon imported from the icon set. It says nothing to a screen reader.
 */
export function createIcon(icon: IconName | IconNode, size = 16): SVGSVGElement {
  const key = `${String(icon)} ${size}`;
  const known = typeof icon === "string" ? drawn.get(key) : undefined;
  if (known) return known.cloneNode(true) as SVGSVGElement;
  const svg = document.createElementNS(SVG, "svg");
  const attributes = {
    class: "kit-icon",
    width: size,
    height: size,
    viewBox: "0 0 24 24",
    fill: "none",
    stroke: "currentColor",
    "stroke-width": size >= 24 ? 1.5 : 1.75,
    "stroke-linecap": "round",
    "stroke-linejoin": "round",
    "aria-hidden": "true",
    // The style sheet lets it grow with the text.
    ...(size !== 16 && { style: `--icon-size: ${size}px` }),
  };
  for (const [name, value] of Object.entries(attributes)) svg.setAttribute(name, String(value));
  for (const [tag, shape] of typeof icon === "string" ? ICONS[icon] : icon) {
    const part = document.createElementNS(SVG, tag);
    for (const [name, value] of Object.entries(shape)) part.setAttribute(name, String(value));
    svg.append(part);
  }
  if (typeof icon === "string") drawn.set(key, svg.cloneNode(true) as SVGSVGElement);
  return svg;
}

/** Lists show the same few icons in each of their rows, and a copy is made several times as fast. */
const drawn = new Map<string, SVGSVGElement>();

const parsed = new Map<string, Node>();

/** Our own drawing of an icon, as looks hold it. Parsed once: thousands of rows and cards share a few icons. */
export function iconFromMarkup(markup: string): Node {
  const icon = parsed.get(markup) ?? document.createRange().createContextualFragment(markup);
  parsed.set(markup, icon);
  return icon.cloneNode(true);
}
