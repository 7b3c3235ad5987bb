import { OfficeParseStop } from "../../import/ooxml/errors";
import type { OfficePackage } from "../../import/ooxml/package";
import { localXmlName, streamOfficeXml, type XmlAttributes } from "../../import/ooxml/xml";
import type { OfficeViewState } from "./view-state";

/** An element that was kept of a part. */
export interface OfficeXmlNode {
  /** Without its prefix. */
  readonly name: string;
  readonly attrs: XmlAttributes;
  readonly children: OfficeXmlNode[];
  /** Only elements named "t" keep theirs. */
  text: string;
}

/** Elements that are left out with all that is in them, and what is said of that. */
const UNSUPPORTED_ELEMENT_NOTICES: Readonly<Record<string, string>> = {
  txbxContent: "Text boxes",
  del: "Tracked changes",
  moveFrom: "Tracked changes",
  commentRangeStart: "Comments",
  commentReference: "Comments",
  footnoteReference: "Footnotes",
  endnoteReference: "Endnotes",
  oMath: "Equations",
  oMathPara: "Equations",
  object: "Embedded objects",
  altChunk: "Embedded content",
  pict: "Legacy drawings",
  chart: "Charts",
  relIds: "SmartArt",
  instrText: "Fields",
};

/** Elements of which only the result is shown, as if all changes were accepted, and what is said of that. */
const RESULT_NOTICES: Readonly<Record<string, string>> = {
  ins: "Tracked changes",
  moveTo: "Tracked changes",
  fldSimple: "Fields",
  fldChar: "Fields",
};

/** Elements that say nothing of what is shown. They are most of a document, and would use up its budget. */
const UNREAD_ELEMENTS = new Set(
  `rFonts sz szCs color lang kern bCs iCs highlight shd spacing ind jc tabs pBdr rPrChange pPrChange latentStyles
  tblStylePr tblBorders tblCellMar tcBorders proofErr bookmarkEnd lastRenderedPageBreak`.split(/\s+/),
);

const node = (name: string, attrs: XmlAttributes = {}): OfficeXmlNode => ({ name, attrs, children: [], text: "" });

/** Reads a part as a tree of the elements that matter. A part that is too complex is cut. */
export async function readOfficePartTree(
  { archive }: OfficePackage,
  path: string,
  root: string,
  namespaces: ReadonlySet<string>,
  state: OfficeViewState,
): Promise<OfficeXmlNode> {
  const { budget } = archive;
  const { limits, notices } = state;
  const open: OfficeXmlNode[] = [];
  let tree: OfficeXmlNode | null = null;
  let skipped = 0;
  await streamOfficeXml(archive.requiredEntry(path), budget, {
    root,
    namespaces,
    open(qualified, attributes) {
      const name = localXmlName(qualified);
      if (skipped > 0 || UNREAD_ELEMENTS.has(name)) {
        skipped++;
        return;
      }
      const isLeftOut = Object.hasOwn(UNSUPPORTED_ELEMENT_NOTICES, name);
      // Older programs find a second drawing there, of what has its notice already.
      const isStandIn = name === "pict" && open.some((element) => element.name === "Fallback");
      if (isLeftOut && !isStandIn) notices.add(UNSUPPORTED_ELEMENT_NOTICES[name] as string);
      if (isLeftOut) {
        skipped++;
        return;
      }
      if (Object.hasOwn(RESULT_NOTICES, name)) notices.add(RESULT_NOTICES[name] as string);
      if (++state.nodes > limits.maxNodes || open.length >= limits.maxDepth) {
        notices.add("Document complexity limit reached");
        throw new OfficeParseStop();
      }
      budget.allocation(1);
      const element = node(name, attributes);
      open.at(-1)?.children.push(element);
      tree ??= element;
      open.push(element);
    },
    text(text) {
      const parent = open.at(-1);
      if (skipped > 0 || parent?.name !== "t") return;
      budget.text(text.length);
      parent.text += text;
    },
    close() {
      if (skipped > 0) skipped--;
      else open.pop();
    },
  });
  return tree ?? node(root);
}

/** An attribute by its name without prefix; one with a prefix comes first. */
export function attributeOf(element: OfficeXmlNode | undefined, local: string): string {
  if (!element) return "";
  const prefixed = Object.keys(element.attrs).find((name) => name !== local && localXmlName(name) === local);
  return element.attrs[prefixed ?? local] ?? "";
}

export const childOf = (element: OfficeXmlNode | undefined, name: string): OfficeXmlNode | undefined =>
  element?.children.find((child) => child.name === name);

export const childrenOf = (element: OfficeXmlNode | undefined, name: string): OfficeXmlNode[] =>
  element?.children.filter((child) => child.name === name) ?? [];

/** The `val` of a child. */
export const valOf = (element: OfficeXmlNode | undefined, name: string): string =>
  attributeOf(childOf(element, name), "val");

/** Every element of a name below another, in order. Those within a match are its own affair. */
export function descendantsOf(element: OfficeXmlNode | undefined, name: string): OfficeXmlNode[] {
  return (element?.children ?? []).flatMap((child) => (child.name === name ? [child] : descendantsOf(child, name)));
}

/** A whole number up to `max`, or the fallback. */
export function boundedNumber(text: string, max: number, fallback: number): number {
  return /^\d+$/.test(text) && Number(text) <= max ? Number(text) : fallback;
}
