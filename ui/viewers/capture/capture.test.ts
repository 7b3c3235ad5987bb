/*
 * Runs the capture functions on plain values, with nothing mocked: addresses, shared texts, spoken
 * notes, checklists, web clips and recipes. Tables hold the cases that differ only in input and
 * result. Functions that would otherwise take the current time get the same fixed `NOW`, so titles
 * and dates can be compared word for word.
 */
import { expect, it } from "vitest";
import { buildShareNote, buildVoiceCaptureNote, captureSourceFields, removeSourceUrlFromText } from "./capture-notes";
import { classifyCaptureUrl } from "./capture-url";
import { appendChecklistItems } from "./checklist";
import { buildClipNote, validateClipRequest } from "./clip-request";
import { validateRecipePayload } from "./recipe-payload";

/**
 * Month 4 is May. The parts are local time, so titles read "2026-05-01 09.05" in whatever zone the
 * test runs; the expected UTC texts are computed from `NOW` for the same reason.
 */
const NOW = new Date(2026, 4, 1, 9, 5);

// Each row holds the address, site, kind and canonical address. The near misses matter most:
// `channels/12/77` must give video 77 and not 12, while `showcase/12/video/77` and `2024films`
// must stay ordinary pages.
it.each([
  ["https://youtu.be/abcdef?t=3", "youtube", "video", "https://www.youtube.com/watch?v=abcdef"],
  ["https://youtube.com/@somebody", "youtube.com", "page", "https://youtube.com/@somebody"],
  ["https://mobile.twitter.com/ann/status/12?s=1", "x", "post", "https://x.com/ann/status/12"],
  ["https://player.vimeo.com/video/77", "vimeo", "video", "https://vimeo.com/77"],
  ["https://vimeo.com/channels/12/77#t=3s", "vimeo", "video", "https://vimeo.com/77"],
  ["https://vimeo.com/77/0ab1?share=copy", "vimeo", "video", "https://vimeo.com/77/0ab1"],
  ["https://player.vimeo.com/video/77?h=0ab1&a=b", "vimeo", "video", "https://vimeo.com/77/0ab1"],
  ["https://vimeo.com/showcase/12/video/77", "vimeo.com", "page", "https://vimeo.com/showcase/12/video/77"],
  ["https://vimeo.com/2024films", "vimeo.com", "page", "https://vimeo.com/2024films"],
  ["https://dai.ly/x1-y", "dailymotion", "video", "https://www.dailymotion.com/video/x1-y"],
  ["https://m.tiktok.com/@ann/video/5", "tiktok", "video", "https://www.tiktok.com/@ann/video/5"],
  ["https://www.twitch.tv/ann/clip/Abc", "twitch", "video", "https://clips.twitch.tv/Abc"],
  ["https://www.instagram.com/reel/Ab_c/?x=1", "instagram", "video", "https://www.instagram.com/reel/Ab_c/"],
  ["https://m.facebook.com/a?story_fbid=1#x", "facebook", "post", "https://m.facebook.com/a?story_fbid=1"],
  ["ftp://x.org/a", "", "page", "ftp://x.org/a"],
])("knows what %s leads to", (url, site, contentKind, canonicalUrl) => {
  // Only these three properties are compared; identifiers and handles may be there besides.
  expect(classifyCaptureUrl(url)).toMatchObject({ site, contentKind, canonicalUrl });
});

it("plans a note for what is shared, with its link as the source", () => {
  const plan = buildShareNote(
    { text: "Worth reading (https://example.org/a_(b)).\n  Soon ", subject: "Gardens" },
    { now: NOW, subdir: "inbox" },
  );
  expect(plan).toMatchObject({
    title: "Gardens",
    subdir: "inbox",
    fields: { sourceUrl: "https://example.org/a_(b)", sourceSite: "example.org", sharedAt: NOW.toISOString() },
    body: "https://example.org/a_(b)\n\nWorth reading ().\nSoon",
  });
  // With the link cut out no text is left to name the note, so the title comes from the video's
  // identifier.
  expect(buildShareNote({ text: "https://youtu.be/abcdef" }, { now: NOW }).fields).toMatchObject({
    title: "YouTube abcdef",
    video: "https://www.youtube.com/watch?v=abcdef",
  });
  expect(buildShareNote({}, { now: NOW }).title).toBe("Shared text 2026-05-01 09.05");
  // Spaces are tidied only in a text from which a link was cut; without one the double space
  // stays.
  expect(removeSourceUrlFromText("a  b", "https://x.org")).toBe("a  b");
  // `site` is no string and is cleaned to an empty text, which is then left out. `toEqual` would
  // fail if an empty field remained.
  expect(captureSourceFields({ title: " A\nb ", site: 4 }, "https://x.org", { video: true })).toEqual({
    video: "https://x.org",
    sourceTitle: "A b",
  });
});

// A line that held only the link vanishes, while blank lines around it still part the paragraphs.
// More than one blank line in a row shrinks to one.
it.each([
  ["paragraphs", "One\ntwo\n\n\nThree https://x.org\n\nFour", "One\ntwo\n\nThree\n\nFour"],
  ["a paragraph of its own", "One\r\n\r\nhttps://x.org\r\n\r\nTwo", "One\n\nTwo"],
  ["a line within a paragraph", "One\n https://x.org \ntwo", "One\ntwo"],
  ["the first and the last line", "https://x.org\n\nOne\n\nhttps://x.org", "One"],
])("keeps the paragraphs of a text whose link is cut out of %s", (_, text, rest) => {
  // The address here ends in a slash that the texts lack, so the link is found only by its parsed
  // form.
  expect(removeSourceUrlFromText(text, "https://x.org/")).toBe(rest);
});

it("makes a task or a note of what was said", () => {
  const id = "voice-123456";
  // The title joins the double space, and the body is empty because it would only repeat the
  // title. No time of receipt is given, so `due` is the day of `NOW`. A `subdir` would make this
  // exact comparison fail.
  expect(buildVoiceCaptureNote({ id, kind: "task", text: " Water  the seeds " }, { now: NOW })).toEqual({
    type: "task",
    title: "Water the seeds",
    fields: { id, title: "Water the seeds", capturedAt: NOW.toISOString(), captureSource: "voice", due: "2026-05-01" },
    body: "",
  });
  expect(buildVoiceCaptureNote({ id: "a b", text: "Long thought" }, { now: NOW, subdir: "in" })).toMatchObject({
    type: "note",
    title: "Voice note 2026-05-01 09.05",
    body: "Long thought",
    subdir: "in",
  });
});

// In order: the comma in "1,5" divides nothing; "Milk" repeats "milk" and is added once; a ticked
// item counts as present; a new item goes to the end of the shopping section, before the next
// heading.
it.each([
  ["", "Milk, eggs and 1,5 l juice", "- [ ] Milk\n- [ ] eggs\n- [ ] 1,5 l juice\n"],
  ["Text", "milk\nMilk", "Text\n\n- [ ] milk\n"],
  ["- [x] MILK\n", "milk", "- [x] MILK\n"],
  ["# Shopping\n- [ ] a\n\n# Other\nb\n", "c", "# Shopping\n- [ ] a\n- [ ] c\n\n# Other\nb\n"],
])("puts into %j what %j adds", (body, text, result) => {
  // Comparing the bodies gives the right `changed` only because no body in the table has carriage
  // returns, which would be rewritten even when nothing is added.
  expect(appendChecklistItems(body, text)).toEqual({ body: result, changed: body !== result });
});

/**
 * A clip that passes as it stands, so each case changes just what it is about. The spread is
 * shallow: a `source` given here replaces the whole source, title and author included.
 */
const clip = (other = {}) => ({
  version: 1,
  id: "clip-000001",
  mode: "page",
  capturedAt: "2026-05-01T10:00:00Z",
  source: { url: "https://example.org/a", title: "A page", author: "Ann" },
  markdown: " a\r\nb\u0000 ",
  ...other,
});

// The second row breaks both version and id, which fixes that the version is checked first. "é"
// takes two bytes, so 1,048,577 of them make 2,097,154 bytes, two over the limit, though the count
// of characters is far below it.
it.each([
  [null, "invalid-request"],
  [clip({ version: 2, id: "" }), "unsupported-version"],
  [clip({ id: "x" }), "invalid-id"],
  [clip({ mode: "all" }), "invalid-mode"],
  [clip({ capturedAt: "soon" }), "invalid-timestamp"],
  [clip({ source: { url: "ftp://x.org" } }), "invalid-url"],
  [clip({ markdown: 1 }), "invalid-markdown"],
  [clip({ markdown: "é".repeat(1024 ** 2 + 1) }), "clip-too-large"],
  [clip({ mode: "recipe" }), "invalid-recipe"],
])("refuses a clip that can't be taken (%#)", (request, code) => {
  expect(() => validateClipRequest(request)).toThrow(expect.objectContaining({ code }));
});

it("plans a note for a clipped page", () => {
  // The clip has no title of its own, so the page's is taken. In the Markdown the line break
  // becomes a plain one, and the null character and outer spaces go.
  expect(buildClipNote(clip())).toMatchObject({
    title: "A page",
    body: "https://example.org/a\n\na\nb",
    fields: { id: "clip-000001", sourceUrl: "https://example.org/a", sourceAuthor: "Ann", captureMode: "page" },
    recipe: null,
    recipeSource: null,
  });
});

it("keeps of a recipe what is known, within limits", () => {
  // Five objects inside one another; the expected result has the innermost one emptied.
  const deep = { a: { a: { a: { a: { a: 1 } } } } };
  const recipe = { "@type": "Thing", evil: 1, recipeIngredient: ["1 egg", true, Number.NaN], nutrition: deep };
  expect(validateRecipePayload(recipe)).toEqual({
    "@type": "Recipe",
    recipeIngredient: ["1 egg"],
    nutrition: { a: { a: { a: { a: {} } } } },
  });
  expect(() => validateRecipePayload({ recipeIngredient: [] })).toThrow(
    expect.objectContaining({ code: "empty-recipe" }),
  );
  // The JSON around the filler takes 33 bytes and each "y" takes one, so the whole has exactly
  // `bytes`. 262,144 is 256 KiB and still passes; one byte more is refused.
  const sized = (bytes: number) => ({ recipeIngredient: ["a"], x: "y".repeat(bytes - 33) });
  expect(JSON.stringify(sized(262_144))).toHaveLength(262_144);
  expect(validateRecipePayload(sized(262_144))).toBeTruthy();
  expect(() => validateRecipePayload(sized(262_145))).toThrow(expect.objectContaining({ code: "recipe-too-large" }));
});
