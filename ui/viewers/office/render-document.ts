/*
 * Turns a parsed text document or slide deck into page elements. Slides are built in one go by a
 * plain function, while text blocks pass one by one through a single renderer, which calls itself
 * for the cells of tables. Bookmarks, picture addresses and list numbers are shared by the whole
 * document, so they carry over from one cell or block to the next. Pictures and the targets of
 * inner links are filled in or looked up later, so drawing waits for neither.
 */
import { harmlessPicture } from "../../../shared/pictures/harmless-picture";
import { Slices } from "../../../shared/slices";
import { buildElement, type ElementChild } from "../../kit/build-element";
import { activateOutsideLink, type OutsideLinkOptions } from "../outside-link";
import type {
  OfficeBlock,
  OfficeDocument,
  OfficeInline,
  OfficeListItem,
  OfficeParagraph,
  OfficeSlide,
  OfficeTable,
} from "./document";

export interface OfficeRenderPorts extends OutsideLinkOptions {
  /** Gives an address to a picture's bytes, and keeps it until the view ends. */
  addressOf(blob: Blob): string;
}

/** Draws a document into an element, in parts, so that the window goes on meanwhile. */
export async function renderOfficeDocument(
  element: HTMLElement,
  document: OfficeDocument,
  ports: OfficeRenderPorts,
): Promise<void> {
  const renderer = new DocumentRenderer(document, ports);
  if (document.kind === "docx") await renderer.renderBlocks(element, document.blocks);
  else renderSlides(element, document.slides);
}

/**
 * A format that isn't named here gets no style, and its list keeps the browser's own markers.
 */
const LIST_STYLES: Readonly<Record<string, string>> = {
  lowerLetter: "lower-alpha",
  upperLetter: "upper-alpha",
  lowerRoman: "lower-roman",
  upperRoman: "upper-roman",
};

const IMAGE_TYPES: Readonly<Record<string, string>> = { jpg: "image/jpeg", jpeg: "image/jpeg" };

class DocumentRenderer {
  private readonly slices = new Slices();
  /**
   * Read only when a link is pressed, so a link may stand before its target. If a name comes
   * twice, the later place wins.
   */
  private readonly bookmarks = new Map<string, HTMLElement>();
  /**
   * Holds promises rather than results, so a picture used again while it is still being prepared
   * is prepared once.
   */
  private readonly images = new Map<number, Promise<string | null>>();
  /** The number of the last item of each level of each numbering, which goes on after other text. */
  private readonly numbers = new Map<string, number[]>();

  constructor(
    private readonly document: OfficeDocument,
    private readonly ports: OfficeRenderPorts,
  ) {}

  async renderBlocks(parent: HTMLElement, blocks: readonly OfficeBlock[]): Promise<void> {
    /** The lists that are open, by their level. */
    let lists: { readonly id: string; readonly element: HTMLElement }[] = [];
    for (const block of blocks) {
      if (this.slices.due()) {
        await this.slices.rest();
        if (!this.ports.isLive()) return;
      }
      // A heading that is also a list item is drawn as a heading, and neither takes nor advances a
      // number.
      if (block.kind === "paragraph" && block.list && block.heading === 0) {
        lists = this.openList(parent, lists, block.list);
        // The number is set outright because a list that goes on after a paragraph is a new
        // element, which would count from 1 again.
        const item = buildElement("li", { value: block.list.ordered && this.nextNumber(block.list) });
        this.renderInlines(item, block.inlines);
        lists.at(-1)?.element.append(item);
        continue;
      }
      lists = [];
      if (block.kind === "table") parent.append(await this.renderTable(block));
      else parent.append(this.renderParagraph(block));
    }
  }

  /** The open lists up to the item's own, of which missing ones are made. */
  private openList(
    parent: HTMLElement,
    lists: readonly { readonly id: string; readonly element: HTMLElement }[],
    { id, level, ordered, format }: OfficeListItem,
  ) {
    // With levels 0 to 2 open, an item of level 1 keeps the first two lists. Only the one at its
    // own level is then compared, and replaced if its numbering or its kind differs.
    const open = lists.slice(0, level + 1);
    const own = open[level];
    if (own && (own.id !== id || (own.element.tagName === "OL") !== ordered)) open.pop();
    while (open.length <= level) {
      const isOwn = open.length === level;
      // If only level 0 is open and an item of level 2 comes, levels 1 and 2 are both made, but
      // only the last gets the item's format.
      const element = buildElement(ordered ? "ol" : "ul", {
        style: isOwn && LIST_STYLES[format] && `list-style-type: ${LIST_STYLES[format]}`,
      });
      const outer = open.at(-1)?.element;
      // A nested list goes into the last item of the outer one, or straight into the outer list if
      // that has just been made and is empty.
      (outer?.lastElementChild ?? outer ?? parent).append(element);
      open.push({ id, element });
    }
    return open;
  }

  /**
   * With counts [2, 3, 1], an item of level 1 gets 4 and leaves [2, 4]. The next item of level 2
   * finds no count and gets its start.
   */
  private nextNumber({ id, level, start }: OfficeListItem): number {
    const numbers = this.numbers.get(id) ?? [];
    const number = (numbers[level] ?? start - 1) + 1;
    // What is numbered below begins anew.
    this.numbers.set(id, [...Array.from({ length: level }, (_, outer) => numbers[outer] as number), number]);
    return number;
  }

  private renderParagraph({ heading, inlines }: OfficeParagraph): HTMLElement {
    const element = buildElement(heading > 0 ? `h${heading}` : "p");
    this.renderInlines(element, inlines);
    // An empty paragraph is a blank line.
    if (element.textContent === "" && !element.querySelector("img")) element.append(buildElement("br"));
    return element;
  }

  private async renderTable({ rows }: OfficeTable): Promise<HTMLElement> {
    const body = buildElement("tbody");
    for (const row of rows) {
      const line = buildElement("tr");
      for (const { blocks, colSpan, rowSpan } of row) {
        const cell = buildElement("td", {
          colspan: colSpan > 1 && colSpan,
          rowspan: rowSpan > 1 && rowSpan,
        });
        // Cells are awaited in turn, since they share the list numbers and must count in reading
        // order.
        await this.renderBlocks(cell, blocks);
        line.append(cell);
      }
      body.append(line);
    }
    return buildElement("div", { class: "office-table-scroll" }, buildElement("table", null, body));
  }

  private renderInlines(parent: HTMLElement, inlines: readonly OfficeInline[]): void {
    for (const inline of inlines) parent.append(this.renderInline(inline));
  }

  private renderInline(inline: OfficeInline): Node {
    switch (inline.kind) {
      case "break":
        return buildElement("br");
      case "bookmark": {
        // Without a tabindex, a span couldn't take the focus that a link gives it.
        const place = buildElement("span", { class: "office-bookmark", tabindex: "-1" });
        this.bookmarks.set(inline.bookmark, place);
        return place;
      }
      case "image": {
        const image = buildElement("img", { alt: inline.text, loading: "lazy" });
        // The element is returned at once, without a source. If the address turns out null, only
        // the alternative text remains.
        void this.imageAddress(inline.image).then((address) => {
          if (address !== null) image.src = address;
        });
        return image;
      }
      default: {
        const text = formatted(inline);
        return inline.href || inline.anchor ? this.renderLink(inline, text) : text;
      }
    }
  }

  private renderLink({ href, anchor }: { href?: string | undefined; anchor?: string | undefined }, text: Node): Node {
    const link = buildElement("a", null, text);
    // An outside address takes precedence over an anchor. If it is refused, the bare text is
    // returned, and appending it moves it out of the unused link.
    if (href) return activateOutsideLink(link, href, this.ports) ? link : text;
    link.href = "#";
    link.addEventListener("click", (event) => {
      event.preventDefault();
      const place = this.bookmarks.get(anchor ?? "");
      place?.scrollIntoView({ block: "start" });
      place?.focus({ preventScroll: true });
    });
    return link;
  }

  private imageAddress(index: number): Promise<string | null> {
    const address = this.images.get(index) ?? this.createImageAddress(index);
    this.images.set(index, address);
    return address;
  }

  private async createImageAddress(index: number): Promise<string | null> {
    const image = this.document.images[index];
    if (!image) return null;
    // "media/A.JPG" gives "jpg" and so "image/jpeg", while "png" isn't in the table and becomes
    // "image/png".
    const extension = image.path.slice(image.path.lastIndexOf(".") + 1).toLowerCase();
    const picture = await harmlessPicture(image.bytes, IMAGE_TYPES[extension] ?? `image/${extension}`);
    // The view may have ended during the wait, and an address is only kept for as long as it
    // lasts.
    return this.ports.isLive() ? this.ports.addressOf(picture) : null;
  }
}

/**
 * Wraps from the inside out: bold italic text becomes strong within em. The script value is itself
 * a tag name and goes outermost.
 */
function formatted(inline: Extract<OfficeInline, { kind: "text" }>): Node {
  const { bold, italic, underline, strike, script } = inline;
  const marks = [bold && "strong", italic && "em", underline && "u", strike && "s", script];
  return marks.reduce<Node>(
    (content, tag) => (tag ? buildElement(tag, null, content) : content),
    document.createTextNode(inline.text),
  );
}

function renderSlides(parent: HTMLElement, slides: readonly OfficeSlide[]): void {
  const sections = slides.map(({ title, paragraphs, notes }, index) => {
    const name = `Slide ${index + 1}`;
    const lines = (texts: readonly string[]): ElementChild => texts.map((text) => buildElement("p", { text }));
    return buildElement(
      "section",
      { class: "office-slide", tabindex: "-1", "aria-label": title ? `${name}: ${title}` : name },
      buildElement("span", { class: "office-slide-number", text: name }),
      title !== "" && buildElement("h2", { text: title }),
      lines(paragraphs),
      notes.length > 0 &&
        buildElement(
          "aside",
          { class: "office-speaker-notes" },
          buildElement("span", { class: "office-slide-number", text: "Speaker notes" }),
          lines(notes),
        ),
    );
  });
  // Labels are read back from the finished sections, so the second button says "Go to Slide 2"
  // with the title, if there is one.
  const buttons = sections.map((section, index) =>
    buildElement("button", {
      type: "button",
      text: index + 1,
      "aria-label": `Go to ${section.getAttribute("aria-label")}`,
      "data-tooltip": section.getAttribute("aria-label"),
      onClick: () => {
        section.scrollIntoView({ block: "start" });
        section.focus({ preventScroll: true });
      },
    }),
  );
  const navigation = buildElement("nav", { class: "office-slide-nav", "aria-label": "Slides" }, buttons);
  // A single slide needs no navigation, so its button is left out.
  parent.append(...(slides.length > 1 ? [navigation] : []), ...sections);
}
