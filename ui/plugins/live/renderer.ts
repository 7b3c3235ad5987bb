/*
 * Keeps the page elements of one plug-in view in step with the view data it is given. Each view is
 * checked, then compared by node id with the entries of the one before: elements whose id and kind
 * remain are kept, others are removed, and `place` walks the new tree to create, move and redraw.
 * Presses and form submissions go the other way, through `emit` to `onAction`. On destruction the
 * entered form values are handed to the `ViewPlaceMemory`; such values come in again through
 * `inherit`. After `destroy`, `setView` throws and events are dropped.
 */
import { jsonEqual } from "../../../shared/json/values";
import { buildElement } from "../../kit/build-element";
import type { PluginComponent, PluginMethods } from "../../records/plugin-api/method-types";
import { drawLiveChart, drawLiveSvg, paintLiveCanvas } from "./drawing";
import { drawLiveForm, type EnteredForm, putEntered, readEntered, readLiveFormValues, showLiveFormError } from "./form";
import { checkLiveUiActionEvent, checkLiveUiView } from "./ui-check";
import {
  LIVE_UI_VERSION,
  type LiveUiActionEvent,
  type LiveUiKind,
  type LiveUiNode,
  type LiveUiNodeOf,
  type LiveUiRow,
  type LiveUiValues,
  type LiveUiView,
} from "./ui-records";
import type { EnteredForms, ViewPlaceMemory } from "./view-place";
import "./live-ui.css";

export interface LiveUiRendererOptions {
  readonly container: HTMLElement;
  readonly pluginId: string;
  /** Of the view. */
  readonly instanceId: string;
  readonly memory: ViewPlaceMemory;
  /** Parts of the application that a view may hold. They refuse what the plug-in may not show. */
  readonly components: Pick<PluginMethods, "components.searchView.mount" | "components.markdown.mount">;
  onAction(event: LiveUiActionEvent): void;
  /** A part of the view couldn't be drawn. */
  onFailure(error: unknown): void;
}

/** Draws what a live plug-in shows in one place. */
export interface LiveUiRenderer {
  readonly pluginId: string;
  readonly instanceId: string;
  /** Takes over a view whole. What is the same as before stays as it stands. */
  setView(view: unknown): void;
  clearView(): void;
  /** The plug-in couldn't use what was sent last: it stays in its form. */
  keepEntered(): void;
  destroy(): void;
}

/**
 * Marks the classes that come from a node's `style`, so that `draw` can take off just those and
 * leave the fixed ones, such as `kit-button`.
 */
const STYLE_PREFIX = "quimbel-live-ui-style-";
const SVG = "http://www.w3.org/2000/svg";

interface Entry {
  /**
   * Null until the first `draw`. Listeners read it when an event comes, so they act on the newest
   * node and not on the one the element was created for.
   */
  node: LiveUiNode | null;
  readonly type: LiveUiKind;
  readonly element: HTMLElement | SVGElement;
  component: PluginComponent | null;
  /** What has gone to the plug-in, so that its next view shows the form anew. */
  sent: LiveUiValues | null;
}

export function createLiveUiRenderer(options: LiveUiRendererOptions): LiveUiRenderer {
  const renderer = new Renderer(options);
  const { pluginId, instanceId } = options;
  return Object.freeze<LiveUiRenderer>({
    ...{ pluginId, instanceId },
    setView: (view) => renderer.setView(view),
    clearView: () => renderer.clear(),
    keepEntered: () => renderer.keepEntered(),
    destroy: () => renderer.destroy(),
  });
}

class Renderer {
  private readonly root: HTMLElement;
  /**
   * By node id. `setView` starts a new map and carries over what stays.
   */
  private entries = new Map<string, Entry>();
  private view: LiveUiView | null = null;
  private isDestroyed = false;
  /** What was entered in the view before this one, for forms that aren't there yet. */
  private readonly inherited = new Map<string, EnteredForm>();

  constructor(private readonly options: LiveUiRendererOptions) {
    const { container, pluginId, instanceId, memory } = options;
    this.root = buildElement("div", {
      class: "quimbel-plugin-component quimbel-live-ui",
      "data-quimbel-plugin-component": "live-ui",
      "data-quimbel-live-root": pluginId,
      "data-live-plugin-id": pluginId,
      "data-live-view-instance": instanceId,
    });
    container.replaceChildren(this.root);
    memory.enter(this);
  }

  /**
   * Forms may arrive before or after the view that shows them. A form already drawn is filled at
   * once; the others wait in `inherited` until `fill` draws a form with their id.
   */
  inherit(forms: EnteredForms): void {
    for (const [id, entered] of forms) {
      this.inherited.set(id, entered);
      const entry = this.entries.get(id);
      if (entry?.node?.type === "form") this.fillIn(entry, entry.node);
    }
  }

  private fillIn({ element }: Entry, { id, fields }: LiveUiNodeOf<"form">): void {
    const entered = this.inherited.get(id);
    if (entered) putEntered(element as HTMLFormElement, fields, entered);
    // Used once. If it stayed, the next redraw of this form would put the old input over what has
    // been typed since.
    this.inherited.delete(id);
  }

  private entered(): EnteredForms {
    // Drawn forms come last in the new map, so for an id found in both, their present content wins
    // over what was inherited.
    const forms = [...this.entries.values()].flatMap(({ node, element, sent }) => {
      return node?.type === "form"
        ? [[node.id, readEntered(element as HTMLFormElement, node.fields, sent)] as const]
        : [];
    });
    // Nobody has seen those yet.
    return new Map([...this.inherited, ...forms]);
  }

  setView(value: unknown): void {
    if (this.isDestroyed) throw new Error("The live UI renderer is destroyed.");
    // Checked before anything is changed, so a view that is refused leaves the former one
    // standing.
    const view = checkLiveUiView(value);
    this.view = view;
    const before = this.entries;
    this.entries = new Map();
    const kept = collectKinds(view.root);
    // First, so that what follows them stands where it belongs already.
    for (const [id, entry] of before) {
      if (kept.get(id) === entry.type) this.entries.set(id, entry);
      else this.remove(entry);
    }
    this.place(view.root, this.root, 0);
  }

  /**
   * Puts the node's element at `position` among the children of `parent`, then does the same for
   * its own children. With a, b, c standing and b, a, c wanted, b is put before a at position 0,
   * after which a and c are found in place and aren't moved. Leaving an element alone matters
   * because one that is taken out and put back loses its focus.
   */
  private place(node: LiveUiNode, parent: Element, position: number): void {
    const entry = this.entries.get(node.id) ?? this.create(node);
    this.entries.set(node.id, entry);
    const there = parent.children[position] ?? null;
    if (there !== entry.element) parent.insertBefore(entry.element, there);
    // Drawn only once it has been inserted: the canvas case reads computed styles, which an
    // element outside the document doesn't have.
    this.draw(entry, node);
    if (node.type !== "stack") return;
    for (const [index, child] of node.children.entries()) this.place(child, entry.element, index);
  }

  private create({ id, type }: LiveUiNode): Entry {
    const element = createNodeElement(type);
    // `setAttribute` works for SVG elements too, whose `className` isn't a string. It replaces the
    // whole attribute, so the button classes must be added after it.
    element.setAttribute("class", `quimbel-live-ui-node quimbel-live-ui-${type}`);
    element.setAttribute("data-live-ui-node-id", id);
    const entry: Entry = { node: null, type, element, component: null, sent: null };
    if (type === "button") {
      element.classList.add("kit-button", "kit-button--secondary");
      element.addEventListener("click", () => this.press(entry.node as LiveUiNodeOf<"button">));
    }
    if (type === "form") {
      element.addEventListener("submit", (event) => {
        // Without this the browser would send the form itself and leave the page.
        event.preventDefault();
        this.submit(entry);
      });
    }
    return entry;
  }

  /** Brings an element up to date, unless nothing of its own has changed. */
  private draw(entry: Entry, node: LiveUiNode): void {
    const before = entry.node;
    entry.node = node;
    // A form that was sent is drawn again even if its node is equal. After `keepEntered` there is
    // no `sent`, and an equal node leaves the form as the user left it.
    if (before && !entry.sent && jsonEqual(withoutChildren(before), withoutChildren(node))) return;
    const { element } = entry;
    for (const name of [...element.classList]) if (name.startsWith(STYLE_PREFIX)) element.classList.remove(name);
    element.classList.add(...styleClasses(node));
    this.fill(entry, node, before);
    // Cleared only after `fill`, which passes it to `drawLiveForm`.
    entry.sent = null;
  }

  private fill(entry: Entry, node: LiveUiNode, before: LiveUiNode | null): void {
    const { element } = entry;
    switch (node.type) {
      case "stack":
        element.setAttribute("data-gap", node.gap ?? "md");
        break;
      case "heading":
        element.setAttribute("role", "heading");
        element.setAttribute("aria-level", String(node.level ?? 2));
        element.textContent = node.text;
        break;
      case "text":
        element.textContent = node.text;
        break;
      case "property-table":
        element.replaceChildren(...tableParts(node));
        break;
      case "button":
        element.setAttribute("type", "button");
        element.textContent = node.label;
        (element as HTMLButtonElement).disabled = node.disabled === true;
        break;
      case "form":
        drawLiveForm(element as HTMLFormElement, node, before as LiveUiNodeOf<"form"> | null, entry.sent);
        this.fillIn(entry, node);
        break;
      case "chart":
        drawLiveChart(element, node);
        break;
      case "svg":
        drawLiveSvg(element, node);
        break;
      case "canvas": {
        const style = getComputedStyle(element);
        // A property that isn't set reads as an empty string, and the text colour takes its place.
        const colorOf = (tone: string) => style.getPropertyValue(`--live-ui-${tone}`).trim() || "currentColor";
        paintLiveCanvas(element as HTMLCanvasElement, node, colorOf);
        break;
      }
      default:
        this.mount(entry, node);
    }
  }

  /** A part of the application. Without the permission for it, the view says so in its place. */
  private mount(entry: Entry, node: LiveUiNodeOf<"search"> | LiveUiNodeOf<"markdown">): void {
    const { components, onFailure } = this.options;
    const element = entry.element as HTMLElement;
    // The former component goes first, and the field is cleared before the attempt: if mounting
    // throws, `remove` finds null and doesn't destroy the same component twice.
    entry.component?.destroy();
    entry.component = null;
    element.replaceChildren();
    try {
      entry.component =
        node.type === "search"
          ? components["components.searchView.mount"](element, searchOptions(node))
          : components["components.markdown.mount"](element, {
              ...{ markdown: node.markdown, sourceNoteId: node.sourceNoteId, interactive: true },
            });
    } catch (error) {
      element.textContent = "This part can’t be shown.";
      // The error is passed on and not thrown, so `place` goes on with the rest of the view.
      onFailure(error);
    }
  }

  private press({ id, action }: LiveUiNodeOf<"button">): void {
    this.emit({ kind: "action", sourceNodeId: id, action, values: {} });
  }

  private submit(entry: Entry): void {
    const form = entry.element as HTMLFormElement;
    const node = entry.node as LiveUiNodeOf<"form">;
    if (node.disabled || node.loading || !this.view || !form.checkValidity()) return;
    try {
      const values = readLiveFormValues(form, node, this.view);
      this.emit({ kind: "form-submit", sourceNodeId: node.id, action: node.action, values });
      // Set only once `emit` has returned. Values that can't be read, or an event that fails its
      // check, lead to the catch below, and the form isn't taken as sent.
      entry.sent = values;
      showLiveFormError(form, false);
    } catch {
      showLiveFormError(form, true);
    }
  }

  keepEntered(): void {
    for (const entry of this.entries.values()) entry.sent = null;
  }

  /**
   * An error thrown by `onAction` goes to `onFailure`, but one from the check reaches the caller,
   * where `submit` turns it into the form's error.
   */
  private emit(event: Omit<LiveUiActionEvent, "version" | "instanceId">): void {
    if (this.isDestroyed) return;
    const { instanceId, onAction, onFailure } = this.options;
    const checked = checkLiveUiActionEvent({ version: LIVE_UI_VERSION, instanceId, ...event });
    try {
      onAction(checked);
    } catch (error) {
      onFailure(error);
    }
  }

  private remove({ component, element }: Entry): void {
    component?.destroy();
    element.remove();
  }

  clear(): void {
    for (const entry of this.entries.values()) this.remove(entry);
    this.entries.clear();
    this.view = null;
  }

  destroy(): void {
    if (this.isDestroyed) return;
    // Set first: an event raised while components are torn down then finds `emit` closed.
    this.isDestroyed = true;
    // Must come before `clear`, which empties the entries that `entered` reads.
    this.options.memory.leave(this, this.entered());
    this.clear();
    this.root.remove();
  }
}

/**
 * Chart and svg need the SVG namespace, or the browser would make an unknown HTML element that
 * draws nothing. Kinds without a tag here, such as a heading, become a `div`.
 */
function createNodeElement(type: LiveUiKind): HTMLElement | SVGElement {
  if (type === "chart" || type === "svg") return document.createElementNS(SVG, "svg");
  const tags: Partial<Record<LiveUiKind, string>> = {
    ...{ "property-table": "table", form: "form", button: "button", canvas: "canvas" },
  };
  return document.createElement(tags[type] ?? "div");
}

function collectKinds(root: LiveUiNode): ReadonlyMap<string, LiveUiKind> {
  const kinds = new Map<string, LiveUiKind>();
  const waiting = [root];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    kinds.set(node.id, node.type);
    if (node.type === "stack") waiting.push(...node.children);
  }
  return kinds;
}

/** Children are elements of their own, and are looked at by themselves. */
function withoutChildren(node: LiveUiNode): object {
  // So a stack isn't redrawn just because a child changed. Its id and type needn't be compared, as
  // an entry is reused only when both match.
  return node.type === "stack" ? { gap: node.gap, style: node.style } : node;
}

/**
 * A field `a` with token `b` becomes the class `quimbel-live-ui-style-a-b`; `grow` is a flag and
 * gives a class only when it is set.
 */
function styleClasses({ style = {} }: LiveUiNode): readonly string[] {
  const { grow, ...tokens } = style;
  const classes = Object.entries(tokens).map(([field, token]) => `${STYLE_PREFIX}${field}-${token}`);
  return grow ? [...classes, `${STYLE_PREFIX}grow`] : classes;
}

function tableParts({ caption, rows }: LiveUiNodeOf<"property-table">): readonly HTMLElement[] {
  const row = ({ id, label, value, tone }: LiveUiRow) =>
    buildElement("tr", { "data-live-ui-row-id": id }, [
      buildElement("th", { scope: "row", text: label }),
      buildElement("td", { text: value, "data-tone": tone }),
    ]);
  const body = buildElement("tbody", null, rows.map(row));
  // HTML wants the caption as the first child of a table. An empty caption is left out.
  return caption ? [buildElement("caption", { text: caption }), body] : [body];
}

/** A search whose results can be opened and not changed. */
function searchOptions(node: LiveUiNodeOf<"search">): Parameters<PluginMethods["components.searchView.mount"]>[1] {
  // In a list the first column has no width and each further one gets 180. The single view's id,
  // `live`, must be the one that `activeView` names. `includeBare` and `includeAssets` count as
  // true when left out.
  const { query, columns = ["title"], presentation = "table", pageSize = 100 } = node;
  const isList = presentation === "list";
  const view = {
    ...{ id: "live", name: "Results", type: "table" },
    columns: columns.map((key, index) => ({ key, visible: true, ...(isList && index > 0 && { width: 180 }) })),
    ...{ sort: [], filter: [], filterQuery: "", activeFilterPresetId: null, group: null },
    options: { showFieldLabels: !isList },
  };
  return {
    query,
    configuration: { query, filterPresets: [], activeView: "live", views: [view] },
    ...{ resultsReadOnly: true, configurationReadOnly: true, allowCreate: false, allowMutations: false },
    configurationPersistence: "none",
    includeBare: node.includeBare !== false,
    includeAssets: node.includeAssets !== false,
    pageSize,
  };
}
