/*
 * Turns a presentation into titles, paragraphs and speaker notes, in the order of its slide list.
 * Relationships lead from the main part to each slide, and from there to its notes; the words are
 * then gathered from the trees of those parts. The view state handed to each step counts for the
 * whole presentation, so early slides can use up the room of later ones.
 */
import { findRelationshipTarget, type OfficePackage, relationshipHasType } from "../../import/ooxml/package";
import { raisedText } from "../raised-text";
import type { OfficeSlide } from "./document";
import { attributeOf, childOf, childrenOf, descendantsOf, type OfficeXmlNode, readOfficePartTree } from "./part-tree";
import type { OfficeViewState } from "./view-state";

/**
 * Files saved as Strict Open XML use the second name for the same elements.
 */
const NAMESPACES = new Set([
  "http://schemas.openxmlformats.org/presentationml/2006/main",
  "http://purl.oclc.org/ooxml/presentationml/main",
]);

/** Placeholders that every slide repeats. */
const REPEATED = new Set(["dt", "ftr", "sldNum", "hdr"]);

/** Reads the texts of a presentation whose main part is `main`. */
export async function readPptxSlides(
  opened: OfficePackage,
  main: string,
  state: OfficeViewState,
): Promise<readonly OfficeSlide[]> {
  const { limits, notices } = state;
  const { archive, relationships } = opened;
  const presentation = await readOfficePartTree(opened, main, "presentation", NAMESPACES, state);
  const ids = childrenOf(childOf(presentation, "sldIdLst"), "sldId");
  notices.add("Slide visuals (text outline only)");
  if (ids.length > limits.maxSlides) notices.add("Slide limit reached");
  const slides: OfficeSlide[] = [];
  for (const id of ids.slice(0, limits.maxSlides)) {
    // With the node budget used up, each slide left would be stopped at its first element and come
    // out empty.
    if (state.nodes >= limits.maxNodes) {
      notices.add("Document complexity limit reached");
      break;
    }
    archive.budget.cancel();
    const wanted = relationshipId(id);
    const found = relationships.get(main)?.find((each) => each.id === wanted && relationshipHasType(each, "slide"));
    const path = found?.resolvedTarget ?? "";
    if (!archive.entry(path)) {
      notices.add("Slides that the file has lost");
      continue;
    }
    const slide = readSlide(await readOfficePartTree(opened, path, "sld", NAMESPACES, state), state);
    const notesPath = findRelationshipTarget(relationships.get(path), "notesSlide");
    const notes =
      notesPath && archive.entry(notesPath)
        ? await readOfficePartTree(opened, notesPath, "notes", NAMESPACES, state)
        : undefined;
    // A notes page also holds shapes such as the slide's picture and number; what the speaker
    // wrote is in the body.
    const spoken = descendantsOf(notes, "sp").filter((shape) => placeholderOf(shape) === "body");
    slides.push({ ...slide, notes: spoken.flatMap((shape) => textsOf(shape, state)) });
  }
  return slides;
}

/** A slide has an id of its own beside that of its relationship, which carries a prefix. */
const relationshipId = (element: OfficeXmlNode) => attributeOf(element, "id");

/**
 * A shape without a placeholder gets an empty type and is read as ordinary text.
 */
const placeholderOf = (shape: OfficeXmlNode) => attributeOf(descendantsOf(shape, "ph")[0], "type");

function readSlide(slide: OfficeXmlNode, state: OfficeViewState): Pick<OfficeSlide, "title" | "paragraphs"> {
  let title = "";
  const paragraphs: string[] = [];
  for (const shape of descendantsOf(slide, "sp")) {
    const placeholder = placeholderOf(shape);
    if (REPEATED.has(placeholder)) continue;
    const texts = textsOf(shape, state);
    // The first title with words in it wins; the text of a later one joins the paragraphs.
    if (title === "" && (placeholder === "title" || placeholder === "ctrTitle")) title = texts.join(" ");
    else paragraphs.push(...texts);
  }
  // Tables aren't shapes, so their text follows that of all shapes, wherever they stand on the
  // slide.
  for (const table of descendantsOf(slide, "tbl")) paragraphs.push(...textsOf(table, state));
  return { title, paragraphs };
}

function textsOf(element: OfficeXmlNode, state: OfficeViewState): string[] {
  const texts: string[] = [];
  for (const paragraph of descendantsOf(element, "p")) {
    // Once the state refuses a paragraph the rest is dropped, but texts already taken are kept.
    if (!state.paragraph()) break;
    const text = state.takeText(plainText(paragraph));
    if (text !== "") texts.push(text);
  }
  return texts;
}

function plainText(element: OfficeXmlNode): string {
  if (element.name === "t") return element.text;
  if (element.name === "br") return "\n";
  const text = element.children.map(plainText).join("");
  // A missing baseline gives 0 and leaves the text as it is; 30000 raises it and -25000 lowers it.
  const height = Number(attributeOf(childOf(element, "rPr"), "baseline"));
  return height ? raisedText(text, height > 0 ? "above" : "below") : text;
}
