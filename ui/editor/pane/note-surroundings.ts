import { runScopeHandlers } from "@codemirror/view";
import { commandKey } from "../../kit/command-key";
import { createIconButton } from "../../kit/controls";
import { hasOpenKeyLayer } from "../../kit/key-layers";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import type { NoteEditorView } from "../note-editor/contracts";
import { createBacklinksBadge } from "./backlinks-badge";
import type { BacklinksWidget, EditorPaneOptions, SideTab } from "./contracts";
import { createInlineSection, type InlineSection } from "./inline-section";
import type { PaneFrame } from "./pane-frame";
import type { PaneProperties } from "./pane-properties";
import { rememberPropertiesOpen, wasPropertiesOpen } from "./properties-fold";
import type { PropertyPanel } from "./property-panel";
import { SidePanel } from "./side-panel";
import { createTableOfContents, type TableOfContents } from "./table-of-contents";

/** The outline follows the text once nobody types for a moment. */
const OUTLINE_DELAY_MS = 300;
/** More properties than this would push the text out of sight. */
const MAX_OPEN_PROPERTIES = 10;
const MAX_READABLE_PROPERTIES = 40;

export interface SurroundingsPorts {
  readonly options: EditorPaneOptions;
  readonly frame: PaneFrame;
  readonly properties: PaneProperties;
  readonly getEditor: () => NoteEditorView | null;
  readonly getNoteType: () => string;
  readonly scrollToLine: (line: number) => void;
}

/** Contents, properties and backlinks of a note, beside its text or around it, as the page wants them. */
export class NoteSurroundings {
  private readonly side: SidePanel | null;
  private readonly propertiesSection: InlineSection | null;
  private readonly backlinksSection: InlineSection | null;
  private readonly inlineBacklinks: BacklinksWidget | null;
  private readonly badge;
  private readonly stopWatching: (() => void) | undefined;
  private contents: TableOfContents | null = null;
  private backlinks: BacklinksWidget | null = null;
  private outlineTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly ports: SurroundingsPorts) {
    const { options, frame } = ports;
    const { noteId, data, features = {} } = options;
    this.side = features.sidePanel ? this.createSide() : null;
    this.propertiesSection = features.inlineProperties ? this.createPropertiesSection() : null;
    this.backlinksSection = features.inlineBacklinks
      ? createInlineSection({
          label: "Backlinks",
          collapsed: true,
          onToggle: (collapsed) => this.inlineBacklinks?.setActive?.(!collapsed),
        })
      : null;
    if (this.backlinksSection) frame.bottomBlock.after(this.backlinksSection.element);
    this.inlineBacklinks = this.backlinksSection && this.mountBacklinks(this.backlinksSection.body);
    this.inlineBacklinks?.setActive?.(false);
    this.badge = createBacklinksBadge(
      async () => data.countBacklinks?.(noteId) ?? 0,
      () => this.showBacklinks(),
    );
    frame.context.append(this.badge.element);
    this.stopWatching = data.onBacklinksChange?.(noteId, () => void this.badge.refresh());
    // Opened later, it would push the text aside.
    if (features.sidePanelDefaultOpen) this.side?.open(features.sidePanelDefaultTab);
  }

  /** Shows what the text doesn't have to wait for. */
  start(): void {
    this.refresh();
  }

  refresh(): void {
    this.contents?.refresh();
    void this.badge.refresh();
  }

  textChanged(): void {
    if (!this.contents) return;
    clearTimeout(this.outlineTimer);
    this.outlineTimer = setTimeout(() => this.contents?.refresh(), OUTLINE_DELAY_MS);
  }

  getSideWidth(): number {
    return this.side?.getWidth() ?? 0;
  }

  getSideTab(): SideTab | null {
    return this.coversText() ? null : (this.side?.activeTab ?? null);
  }

  showFieldCount(count: number): void {
    this.propertiesSection?.setNote(count === 0 ? "" : String(count));
  }

  /** Unfolds the properties above the text, if that is wanted for such a note, before anything stands below them. */
  placeProperties({ inHeader }: { readonly inHeader: boolean }): void {
    const section = this.propertiesSection;
    if (!section) return;
    const count = this.ports.properties.countFields();
    const type = this.ports.getNoteType();
    this.showFieldCount(count);
    // What the header shows already need not stand there twice.
    const isUseful = count > 0 && count <= MAX_OPEN_PROPERTIES && !inHeader;
    const { propertiesOpen } = getNoteTypeRegistry().resolve(type);
    // An empty list says nothing, and one of hundreds hides the text.
    const isReadable = count > 0 && count <= MAX_READABLE_PROPERTIES;
    section.setCollapsed(!(isReadable && (propertiesOpen ?? wasPropertiesOpen(type) ?? isUseful)));
    section.element.style.visibility = "";
    this.drawProperties();
  }

  /** The panel, drawn also where it is folded away. */
  getPropertyPanel(): Promise<PropertyPanel | null> {
    this.drawProperties({ evenFolded: true });
    return this.ports.properties.rendered.catch(() => null);
  }

  /** Brings the properties into view, wherever this pane has them. */
  focusProperties(): Promise<PropertyPanel | null> {
    if (this.propertiesSection) this.propertiesSection.setCollapsed(false);
    else if (this.side?.tabIds.includes("properties")) this.side.open("properties");
    return this.getPropertyPanel();
  }

  destroy(): void {
    clearTimeout(this.outlineTimer);
    this.stopWatching?.();
    this.side?.destroy();
    this.inlineBacklinks?.destroy();
    this.badge.destroy();
  }

  private createSide(): SidePanel {
    const { options, frame } = this.ports;
    const side = new SidePanel(options.features ?? {}, {
      fillTab: (id, contentEl) => this.fillTab(id, contentEl),
      clearTab: () => this.clearTab(),
      onToggle: (open) => toggle.setAttribute("aria-pressed", String(open)),
    });
    const toggle = createIconButton({
      label: "Side panel",
      icon: "contents",
      pressed: false,
      onClick: () => (side.isOpen ? side.close() : side.open()),
    });
    frame.context.prepend(toggle);
    frame.body.prepend(side.element);
    // In a narrow pane the panel lies over the text, so whoever turns back to the text wants it gone.
    frame.main.addEventListener("pointerdown", () => this.uncoverText());
    side.element.addEventListener("keydown", (event) => {
      if (this.undoFromContents(event)) return;
      if (event.key !== "Escape" || hasOpenKeyLayer() || !this.uncoverText()) return;
      event.preventDefault();
      event.stopPropagation();
      toggle.focus();
    });
    return side;
  }

  /** Headings that were moved in the contents go back from there, too. */
  private undoFromContents(event: KeyboardEvent): boolean {
    const isUndo = (event.ctrlKey || event.metaKey) && !event.altKey && /^[zy]$/.test(commandKey(event));
    const editor = this.ports.getEditor();
    if (!isUndo || !this.contents || !editor || !runScopeHandlers(editor.getView(), event, "editor")) return false;
    event.preventDefault();
    return true;
  }

  /** Closes the side panel where it lies over the text. */
  private uncoverText(): boolean {
    if (!this.side?.isOpen || !this.coversText()) return false;
    this.side.close();
    return true;
  }

  /** Whether an open side panel lies over the text here. */
  private coversText(): boolean {
    return this.ports.frame.root.classList.contains("editor-pane--narrow");
  }

  private createPropertiesSection(): InlineSection {
    const section = createInlineSection({
      label: "Properties",
      collapsed: true,
      onToggle: (collapsed) => {
        rememberPropertiesOpen(this.ports.getNoteType(), !collapsed);
        this.drawProperties();
      },
    });
    // Until the note is read nobody knows how it will look, nor what comes above it.
    section.element.style.visibility = "hidden";
    this.ports.frame.head.append(section.element);
    return section;
  }

  private drawProperties({ evenFolded = false } = {}): void {
    const section = this.propertiesSection;
    if (!section || (section.isCollapsed() && !evenFolded) || section.body.childElementCount > 0) return;
    this.ports.properties.renderInto(section.body);
  }

  private fillTab(id: SideTab, contentEl: HTMLElement): void {
    if (id === "properties") this.ports.properties.renderInto(contentEl);
    else if (id === "backlinks") this.backlinks = this.mountBacklinks(contentEl);
    else {
      this.contents = createTableOfContents({
        ...this.ports.options.tocActions,
        el: contentEl,
        getContent: () => this.ports.getEditor()?.getContent() ?? null,
        onScrollTo: (line) => {
          this.uncoverText();
          return this.ports.scrollToLine(line);
        },
        onFocusNode: (lineStart) => this.ports.getEditor()?.focusNode({ lineStart }),
      });
    }
  }

  private clearTab(): void {
    this.contents?.destroy();
    this.contents = null;
    this.backlinks?.destroy();
    this.backlinks = null;
    if (!this.propertiesSection) this.ports.properties.renderInto(null);
  }

  private mountBacklinks(el: HTMLElement): BacklinksWidget | null {
    const { noteId, mountBacklinks, onNavigate } = this.ports.options;
    return mountBacklinks?.(el, noteId, (target) => onNavigate?.(target)) ?? null;
  }

  private showBacklinks(): void {
    if (this.backlinksSection) {
      this.backlinksSection.setCollapsed(false);
      this.inlineBacklinks?.setActive?.(true);
      this.backlinksSection.element.scrollIntoView({ block: "nearest" });
    } else if (this.side?.tabIds.includes("backlinks")) this.side.open("backlinks");
  }
}
