import { type SaxesAttributeNS, SaxesParser, type SaxesTagNS } from "saxes";
import { decodeReadable } from "../decode-readable";
import { nextTurn } from "../fs/next-turn";

/** In characters. Whatever else waits gets a turn in between. */
const SLICE = 50_000;

/**
 * How many elements a browser draws for an SVG picture once it has followed the references in it: a few lines that
 * repeat each other can make billions. Infinite where its text doesn't tell.
 */
export async function svgWeight(bytes: Uint8Array): Promise<number> {
  try {
    // In another encoding the browser could read something else than this.
    const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
    const picture = new PictureText();
    for (let start = 0; start < text.length; start += SLICE) {
      if (start > 0) await nextTurn();
      picture.read(text.slice(start, start + SLICE));
    }
    return picture.weight();
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

/** Nobody nests groups that deep, nor lets that many gradients build on each other. */
const MAX_DEPTH = 500;
const SVG = "http://www.w3.org/2000/svg";
const XHTML = "http://www.w3.org/1999/xhtml";
const XLINK = "http://www.w3.org/1999/xlink";

/** All others could draw anything, as whole pages do that stand in a picture. */
const KNOWN_ELEMENTS = new Set(
  (
    "svg g defs symbol use switch a view title desc metadata style script path rect circle ellipse line polyline " +
    "polygon text tspan textPath image marker clipPath mask pattern linearGradient radialGradient stop filter " +
    "animate animateTransform animateMotion set mpath"
  ).split(" "),
);
/** Its steps go over every point of what they filter. */
const FILTER_STEP = /^fe[A-Z]/;
const FILTER_FUNCTION = /\b(?:blur|drop-shadow)\s*\(/i;
const FILTER_WEIGHT = 50;
/** In characters, of a path or a text. */
const LENGTH_OF_ONE_ELEMENT = 500;

const RASTER_DATA = /^\s*data:image\/(?:png|jpe?g|gif|webp|bmp|avif)[;,]/i;
/** Styles that load something, repeat themselves, or are written so as not to be understood. */
const UNCLEAR_STYLE = /\\|@import|\bvar\s*\(|\bdata:/i;

/** An element with those in it, or the rules of all style sheets. */
class Part {
  readonly children: Part[] = [];
  /** The ids of what is drawn with it. */
  readonly references = new Set<string>();
  /** Those of signs that are drawn at each of its points. */
  readonly markers = new Set<string>();
  points = 1;
  own = 1;
  private total: number | "being counted" | null = null;

  /** Notes what an attribute or a style refers to. */
  refer(text: string, reference: RegExp, isMarker = false): void {
    refuseIf(UNCLEAR_STYLE.test(text));
    if (FILTER_FUNCTION.test(text)) this.own += FILTER_WEIGHT;
    for (const [, id = ""] of text.matchAll(reference)) {
      const ids = isMarker ? this.markers : this.references;
      ids.add(id).add(decodeReadable(id));
    }
  }

  weigh(parts: ReadonlyMap<string, readonly Part[]>, depth = 0): number {
    refuseIf(depth > MAX_DEPTH || this.total === "being counted");
    if (typeof this.total === "number") return this.total;
    this.total = "being counted";
    const sum = (some: readonly Part[]) => some.reduce((total, part) => total + part.weigh(parts, depth + 1), 0);
    const drawn = (ids: ReadonlySet<string>) => sum([...ids].flatMap((id) => parts.get(id) ?? []));
    const total = this.own + sum(this.children) + drawn(this.references) + this.points * drawn(this.markers);
    this.total = total;
    return total;
  }
}

class PictureText {
  private readonly parser = new SaxesParser({ xmlns: true });
  private readonly root = new Part();
  private readonly open = [this.root];
  private readonly parts = new Map<string, Part[]>();
  /** Its rules may hold for any element. */
  private readonly styles = new Part();
  private isInStyle = false;
  private elements = 0;

  constructor() {
    const { parser } = this;
    this.root.own = 0;
    const readStyle = (text: string) => {
      if (!this.isInStyle) return;
      this.styles.refer(text, /url\(\s*["']?#([^\s"')]+)/gi);
      refuseIf(/\bmarker\b/i.test(text));
    };
    parser.on("xmldecl", ({ encoding }) => refuseIf(encoding !== undefined && !/^utf-?8$/i.test(encoding)));
    // Entities can repeat each other as well.
    parser.on("doctype", (text) => refuseIf(text.includes("[")));
    parser.on("opentag", (tag) => this.enter(tag));
    parser.on("text", readStyle);
    parser.on("cdata", readStyle);
    parser.on("closetag", () => {
      this.isInStyle = false;
      this.open.pop();
    });
  }

  read(text: string): void {
    this.parser.write(text);
  }

  weight(): number {
    this.parser.close();
    return this.root.weigh(this.parts) + this.elements * (this.styles.weigh(this.parts) - 1);
  }

  private enter({ local, uri, attributes }: SaxesTagNS): void {
    const part = new Part();
    if (FILTER_STEP.test(local)) part.own = FILTER_WEIGHT;
    else refuseIf(uri === XHTML || (uri === SVG && !KNOWN_ELEMENTS.has(local)));
    this.elements += 1;
    this.isInStyle = local === "style";
    for (const attribute of Object.values(attributes)) this.readAttribute(part, attribute);
    this.open.at(-1)?.children.push(part);
    this.open.push(part);
    refuseIf(this.open.length > MAX_DEPTH);
  }

  private readAttribute(part: Part, { local, uri, value }: SaxesAttributeNS): void {
    // Those of drawing programs say nothing to a browser.
    if ((uri !== "" && uri !== XLINK) || RASTER_DATA.test(value)) return;
    part.own += Math.floor(value.length / LENGTH_OF_ONE_ELEMENT);
    if (local === "d" || local === "points") part.points = Math.max(part.points, value.length / 2);
    else if (local === "numOctaves" || local === "radius") part.own *= 1 + (Math.abs(Number.parseFloat(value)) || 0);
    else if (local !== "id") part.refer(value, /#([^\s"');]+)/g, /\bmarker\b/.test(local === "style" ? value : local));
    else if (!this.parts.get(value)?.push(part)) this.parts.set(value, [part]);
  }
}

function refuseIf(isUnclear: boolean): void {
  if (isUnclear) throw new Error("The picture's text doesn't tell what it draws.");
}
