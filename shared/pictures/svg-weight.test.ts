/*
 * Checks how many elements a picture is said to draw once its references are followed. A helper
 * wraps each fragment in a root element, which itself counts as one. Small pictures are held to
 * exact counts, heavy or unclear ones to a lower bound, and refused prologues to infinity.
 */
import { expect, it } from "vitest";
import { svgWeight } from "./svg-weight";

const weigh = (content: string, prologue = "") =>
  svgWeight(new TextEncoder().encode(`${prologue}<svg xmlns="http://www.w3.org/2000/svg">${content}</svg>`));
/** Ten levels, each of which draws the one below ten times. */
const levels = (level: (id: number) => string) => Array.from({ length: 10 }, (_, id) => level(id)).join("");
const ten = (text: string) => text.repeat(10);

it("counts what a picture draws, and what it repeats", async () => {
  expect(await weigh('<g id="a"><path d="M0 0L9 9"/><circle r="4" fill="#fff"/></g>')).toBe(4);
  // Root 1, group 3, and 4 for each use: itself plus the group. %61 is a percent-encoded "a".
  expect(await weigh('<g id="a"><path/><path/></g><use href="#a"/><use href="#%61"/>')).toBe(12);
  // Five elements, and for each of them 2 more, since the rule's gradient and stop could apply
  // anywhere: 5 + 5 × 2.
  expect(await weigh('<style>.a{fill:url(#g)}</style><linearGradient id="g"><stop/></linearGradient><path/>')).toBe(15);
});

// No a0 exists, so the first level of uses weighs 1 + 10 = 11 and each further one about ten times
// more. The style sheet row comes to 10,012 × 12 = 120,144.
it.each([
  ["uses", levels((id) => `<g id="a${id + 1}">${ten(`<use href="#a${id}"/>`)}</g>`)],
  ["patterns", levels((id) => `<pattern id="a${id + 1}">${ten(`<rect fill="url(#a${id})"/>`)}</pattern>`)],
  ["masks in styles", levels((id) => `<mask id="a${id + 1}">${ten(`<g style="mask:url('#a${id}')"/>`)}</mask>`)],
  ["markers", levels((id) => `<marker id="a${id + 1}"><path marker-mid="url(#a${id})" d="${ten("L0 0")}"/></marker>`)],
  ["style sheets", `<style>g{fill:url(#p)}</style><pattern id="p">${ten("<path/>")}</pattern>${"<g/>".repeat(9999)}`],
  ["filters", `<filter>${ten('<feTurbulence numOctaves="255"/>')}</filter>`],
  ["references that come later by themselves", '<set attributeName="href" to="#a"/><g id="a"><use href="#a"/></g>'],
  ["pages within", '<foreignObject><p xmlns="http://www.w3.org/1999/xhtml"/></foreignObject>'],
  ["pictures within", '<image href="data:image/svg+xml,&lt;svg/&gt;"/>'],
  ["escaped styles", '<path style="fill:\\75rl(#a)"/>'],
  ["faults", "<path>"],
])("finds a picture too heavy or unclear: %s", async (_, content) => {
  // Refused pictures give infinity, which passes too.
  expect(await weigh(content)).toBeGreaterThan(100_000);
});

it("trusts no entities and no other encodings", async () => {
  expect(await weigh("", '<!DOCTYPE svg [<!ENTITY a "b">]>')).toBe(Number.POSITIVE_INFINITY);
  expect(await weigh("", '<?xml version="1.0" encoding="utf-7"?>')).toBe(Number.POSITIVE_INFINITY);
});
