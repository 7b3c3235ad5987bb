import { filterUntrustedAddress, normalizeLinkAddress } from "../../../note/links/link-addresses";

const ACTIVE_ELEMENTS = new Set(
  "script style foreignobject iframe object embed animate animatemotion animatetransform set".split(" "),
);
const RASTER_DATA = /^data:image\/(?:png|jpe?g|gif|webp|bmp|avif);base64,/i;

/**
 * Takes everything out of a drawing that could run, animate or load something, and gives the same element back.
 * References within the drawing stay, and links to the web.
 */
export function sanitizeSvgElement<Svg extends Element>(svg: Svg): Svg {
  for (const element of [...svg.querySelectorAll("*")]) {
    if (ACTIVE_ELEMENTS.has(element.localName.toLowerCase())) element.remove();
  }
  for (const element of [svg, ...svg.querySelectorAll("*")]) {
    for (const { name, value } of [...element.attributes]) {
      if (!isHarmless(element, name.toLowerCase(), value)) element.removeAttribute(name);
    }
    if (element.localName.toLowerCase() === "a" && linkOf(element)) element.setAttribute("rel", "noopener noreferrer");
  }
  return svg;
}

function isHarmless(element: Element, name: string, value: string): boolean {
  if (name.startsWith("on")) return false;
  if (name === "style") return !/\b(?:url|expression)\s*\(/i.test(plainCss(value)) && !LOADS.test(plainCss(value));
  if (name !== "href" && name !== "xlink:href") return !LOADS.test(plainCss(value));
  if (value.startsWith("#") || RASTER_DATA.test(value)) return true;
  return element.localName.toLowerCase() === "a" && safeLink(value) !== null;
}

/** Styles may stand in attributes of their own, as `cursor="url(…)"`, and load what they name. */
const LOADS = /\b(?:url|src|image|(?:-webkit-)?image-set)\s*\(\s*(?!["']?\s*#)/i;

/** Escapes resolved: to a style, "u\72l(" says the same as "url(". */
function plainCss(value: string): string {
  return value.includes("\\")
    ? value.replace(/\\(?:([\da-f]{1,6})\s?|(.))/gi, (_, hex?: string, char?: string) =>
        hex ? String.fromCodePoint(Math.min(Number.parseInt(hex, 16), 0x10ffff)) : (char ?? ""),
      )
    : value;
}

function linkOf(element: Element): string | null {
  return safeLink(element.getAttribute("href") ?? element.getAttribute("xlink:href") ?? "");
}

function safeLink(address: string): string | null {
  return filterUntrustedAddress(normalizeLinkAddress(address));
}
