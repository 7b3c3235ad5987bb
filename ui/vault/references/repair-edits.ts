/*
 * Carries out reference repairs on note bodies, note properties, structured JSON documents and
 * stored pane layouts. Body edits are located afresh in the text and spliced in, and link edits
 * inside properties go through that same body code. Structured documents are cloned first, and one
 * editor then applies the edits to the clone in order. An edit takes effect only where the old
 * text is still found, so content that has changed meanwhile is kept. Layouts take a separate way,
 * driven by path moves instead of edits.
 */
import { asPlainObject, cloneJson, hasOwn, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { extractLinkDestinations } from "../../note/links/link-destinations";
import { replaceLinkTarget } from "../../note/links/link-text";
import { rewritePropertyTexts } from "../../note/links/property-links";
import type { WikilinkOccurrence } from "../../note/links/records";
import { rewriteWikilinks } from "../../note/links/wikilinks";
import { ownValue } from "../../note/properties/plain-data";
import { diffLists, type ListDifference } from "../../note/text/compare-lists";
import type { NoteFrontmatter } from "../../note/text/records";
import { DRAWING_CARD_KEY } from "../../records/drawing/constants";
import { storedRegionImages } from "../../records/editor/regions";
import { type PathMove, rewriteParamPaths } from "../../records/workspace/navigation-paths";
import type { ReferenceRepairEdit } from "./ports";
import { bodyLinkKind } from "./resolve-target";
import { writtenPath } from "./written-path";

/**
 * The root and each float start at depth 0, so a node at depth 64 is still visited and one at 65
 * throws.
 */
const MAX_LAYOUT_DEPTH = 64;

/**
 * Offsets refer to the body before any edit, and "to" is exclusive. Replacing "img/a.png" at
 * offset 10 gives from 10 and to 19.
 */
export interface ReferenceTextEdit {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

/** The places of a body that the edits concern, in order. To be applied from the last to the first. */
function referenceRepairTextEdits(body: string, edits: readonly ReferenceRepairEdit[]): ReferenceTextEdit[] {
  // Kind and old text together form the key, so a picture and a link written alike can get
  // different replacements. Of two edits with the same key, the later one counts.
  const wanted = new Map<string, ReferenceRepairEdit>();
  for (const edit of edits) if (edit.locator === "body") wanted.set(`${edit.kind}\0${edit.before}`, edit);
  // Links that share a definition share its address.
  const found = new Map<number, ReferenceTextEdit>();
  // Without an edit for the body, its links are not extracted at all.
  for (const { destination, kind, from, bindingSpec } of wanted.size > 0 ? extractLinkDestinations(body) : []) {
    const raw = writtenPath(destination, bindingSpec);
    const { after: insert, others } = wanted.get(`${bodyLinkKind(destination, kind)}\0${raw}`) ?? {};
    // The comparison with undefined lets an empty replacement through. When an edit carries
    // another text in "others", places in lines that come from that text are left alone, and only
    // lines the body adds are repaired.
    if (insert === undefined || (others !== undefined && isInLineOf(others, body, from))) continue;
    // Keying by offset keeps one edit per place. A second splice at the same offset would cut into
    // the text just inserted. The length of raw sets the end, so raw has to be exactly what stands
    // in the body.
    found.set(from, { from, to: from + raw.length, insert });
  }
  return [...found.values()].sort((a, b) => a.from - b.from);
}

/** Whether a place of a body is in a line that comes from another text. */
function isInLineOf(text: string, body: string, position: number): boolean {
  const line = body.slice(0, position).split("\n").length - 1;
  const isNew = ({ after: [start, count] }: ListDifference) => line >= start && line < start + count;
  return !diffLists(text.split("\n"), body.split("\n")).some(isNew);
}

/** The body with the edits made that belong to it. */
export function withBodyEdits(body: string, edits: readonly ReferenceRepairEdit[]): string {
  // Working from the end keeps the earlier offsets valid, because an insert of another length
  // shifts only what follows it.
  return referenceRepairTextEdits(body, edits).reduceRight(
    (text, { from, to, insert }) => text.slice(0, from) + insert + text.slice(to),
    body,
  );
}

/** The properties that still name the old paths, with the new ones. */
export function propertyEdits(frontmatter: NoteFrontmatter, edits: readonly ReferenceRepairEdit[]): NoteFrontmatter {
  const fields: NoteFrontmatter = {};
  for (const edit of edits) {
    const { kind, locator, before, after } = edit;
    // Asking for an own member keeps a locator such as "toString" from reaching something
    // inherited.
    if (locator === "body" || !Object.hasOwn(frontmatter, locator)) continue;
    // Reads what an earlier edit already made of this property, so edits to one list add up. With
    // a to c and then b to d, the list [a, b] becomes [c, b] and then [c, d].
    const value = fields[locator] ?? ownValue(frontmatter, locator);
    if (kind === "image-property") {
      if (value === before) fields[locator] = after;
      else if (Array.isArray(value) && value.includes(before))
        fields[locator] = value.map((item) => (item === before ? after : item));
    }
    if (kind === "markdown-link" || kind === "markdown-image") {
      // The body code ignores edits with any other locator, so the edit is relabelled before the
      // property's text is treated as a small body.
      const follow = (text: string) => withBodyEdits(text, [{ ...edit, locator: "body" }]);
      Object.assign(fields, rewritePropertyTexts({ [locator]: value }, follow));
    }
    if (kind !== "wikilink") continue;
    const rename = ({ raw, target }: WikilinkOccurrence) =>
      writtenPath(target.trim(), raw) === before ? replaceLinkTarget(raw, after, { target: before }) : null;
    Object.assign(
      fields,
      rewritePropertyTexts({ [locator]: value }, (text) => rewriteWikilinks(text, rename).newBody),
    );
  }
  return fields;
}

/** Gives a drawing's element new data of ours, and a new version, so that every view notices. */
export type RenewDrawingElement = (element: PlainObject, customData: PlainObject) => unknown;

/**
 * A copy of a canvas, drawing, blocks file or routines file with the edits made. A place that no longer says what an
 * edit expects stays as it is.
 */
export function applyStructuredReferenceEdits<T>(
  source: T,
  edits: readonly ReferenceRepairEdit[],
  renewElement?: RenewDrawingElement,
): T {
  // The edits below write into their document in place, so they are given a clone and the caller's
  // source stays unchanged.
  const copy = cloneJson(source);
  if (!isPlainObject(copy)) throw new Error("Invalid structured reference source");
  const holder = new StructuredEditor(copy, renewElement);
  // Each edit sees the result of those before it, so the order of the list matters where two
  // concern the same place.
  for (const edit of edits) holder.apply(edit);
  return copy;
}

class StructuredEditor {
  /**
   * Maps ids to positions, per list. The positions stay right during a run because an edit puts an
   * element back at its own index and neither adds nor removes one.
   */
  private readonly indexes = new Map<string, Map<unknown, number>>();

  constructor(
    private readonly document: PlainObject,
    private readonly renewElement: RenewDrawingElement | undefined,
  ) {}

  apply({ kind, locator, before, after }: ReferenceRepairEdit): void {
    switch (kind) {
      case "canvas-card": {
        const target = asPlainObject(
          asPlainObject(this.find("nodes", locator)?.item["props"])["target"],
        ) as PlainObject;
        // A card for an asset names its file by path, any other by id.
        replace(target, target["kind"] === "asset" ? "path" : "id", before, after);
        return;
      }
      case "drawing-card":
        this.repairDrawingCard(locator, before, after);
        return;
      case "block-image": {
        // The locator is a JSON list of three ids: ["r","s","w"] means widget w in slot s of block
        // r. Slot and widget both have to match below.
        const [blockId, slotId, widgetId] = JSON.parse(locator) as unknown[];
        const images = storedRegionImages(ownMember(this.document["blocks"], String(blockId)));
        const image = images.find(({ slotId: slot, id }) => slot === slotId && id === widgetId);
        if (image) replace(image.props, "path", before, after);
        return;
      }
      // Here the locator is the name of a top-level member, such as "bank", whose source holds the
      // asset path.
      case "import-source": {
        const { source } = asPlainObject(ownMember(this.document, locator));
        if (isPlainObject(source)) replace(source, "assetPath", before, after);
      }
    }
  }

  private repairDrawingCard(locator: string, before: string, after: string): void {
    const found = this.find("elements", locator);
    if (!found || found.item["isDeleted"] === true) return;
    const customData = asPlainObject(found.item["customData"]);
    const card = asPlainObject(customData[DRAWING_CARD_KEY]);
    const target = asPlainObject(card["target"]);
    const name = target["kind"] === "asset" ? "path" : "id";
    // This check comes before the one for the renewer, so a missing renewer is an error only when
    // there is something to change.
    if (target[name] !== before) return;
    if (!this.renewElement) throw new Error("Drawing reference update requires its element-version owner");
    // The changed card is built from new objects, so the renewer still receives the element with
    // its old data and can compare the two.
    const repaired = { ...card, target: { ...target, [name]: after } };
    found.list[found.index] = this.renewElement(found.item, { ...customData, [DRAWING_CARD_KEY]: repaired });
  }

  private find(member: "nodes" | "elements", id: string) {
    const list = this.document[member];
    if (!Array.isArray(list)) return null;
    // The index is built at the first lookup and kept for later edits. A Map lets later entries
    // overwrite earlier ones, so the pairs are reversed: an id at positions 0 and 3 leads to 0.
    let index = this.indexes.get(member);
    if (!index) {
      // The first of two that share an id counts, as everywhere.
      index = new Map(list.map((item, at) => [asPlainObject(item)["id"], at] as const).reverse());
      this.indexes.set(member, index);
    }
    const at = index.get(id);
    return at === undefined ? null : { list, index: at, item: list[at] as PlainObject };
  }
}

function ownMember(object: unknown, name: string): unknown {
  return isPlainObject(object) && hasOwn(object, name) ? object[name] : undefined;
}

/**
 * The strict comparison also means that a missing member is not created.
 */
function replace(holder: PlainObject, name: string, before: string, after: string): void {
  if (holder[name] === before) holder[name] = after;
}

/** Lets the panes of a stored layout follow moved files. The layout itself when none shows one. */
export function remapWorkspaceNavigation<T>(layout: T, moves: readonly PathMove[]): T {
  if (!isPlainObject(layout)) return layout;
  const copy = cloneJson(layout);
  const { root, floats } = copy;
  let hasMoved = false;
  const visit = (node: unknown, depth: number): void => {
    if (depth > MAX_LAYOUT_DEPTH) throw new Error("Workspace navigation exceeds depth limit");
    if (!isPlainObject(node)) return;
    const { pageId, params, children } = node;
    if (typeof pageId === "string" && isPlainObject(params)) {
      const moved = rewriteParamPaths(pageId, params, moves);
      // Relies on getting the very same params object back when none of its paths moved. A fresh
      // but equal object would count as a move.
      hasMoved ||= moved !== params;
      node["params"] = moved;
    }
    if (Array.isArray(children)) for (const child of children) visit(child, depth + 1);
  };
  for (const node of [root, ...(Array.isArray(floats) ? floats : [])]) visit(node, 0);
  // Returning the original object lets a caller tell by identity that nothing has to be stored.
  return hasMoved ? copy : layout;
}
