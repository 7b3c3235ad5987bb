/*
 * Checks the drawing modules from outside: plain scenes, elements or bytes go in, and the results
 * are compared by value, or by identity where callers depend on an untouched object staying the
 * same one. A scene passes through normalizeExcalidrawDocument before it is shown or encoded,
 * while merging starts from encoded files and card handling from bare elements. CARD and ELEMENT
 * are shared between the groups, so a test spreads them into new objects and doesn't change them.
 */
import { describe, expect, it } from "vitest";
import { drawingCardLink, readDrawingCardElement, relinkCopiedDrawingCards } from "./card-elements";
import { drawingElementBounds } from "./element-geometry";
import { encodeDrawingScene } from "./encode-scene";
import { mergeExcalidrawDrawing } from "./merge";
import { normalizeExcalidrawDocument, readDrawingFile } from "./scene";
import { shownScene } from "./shown-scene";

const CARD = {
  version: 1,
  target: { kind: "asset", path: "Plans/a.pdf" },
  displayMode: "card",
  cardProperties: [],
  showFieldLabels: true,
  previewParagraphs: 3,
  backgroundColor: "",
};
/** A card as drawings have held it since the first version. */
const ELEMENT = {
  id: "e1",
  type: "embeddable",
  isDeleted: false,
  link: "quimbel://drawing-card/e1",
  customData: { quimbelItemCard: CARD },
};

describe("scene files", () => {
  it("completes a scene and passes on what belongs to the component", () => {
    const elements = [ELEMENT];
    const scene = normalizeExcalidrawDocument({ version: 7, type: "something", elements, appState: [], more: 1 });
    // Comparing entries instead of the object pins the order of the keys too: type comes before
    // version although the input has them the other way round, and the unknown key goes last. An
    // appState that is an array gives way to an empty object.
    expect(Object.entries(scene)).toEqual([
      ["type", "something"],
      ["version", 7],
      ["source", expect.any(String)],
      ["elements", elements],
      ["appState", {}],
      ["files", {}],
      ["more", 1],
    ]);
    // The list is handed on, not copied. Elements that stay the same objects let
    // encodeDrawingScene reuse the texts it keeps for them.
    expect(scene.elements).toBe(elements);
  });

  it("shows nothing that would have to be fetched", () => {
    const address = "https://stranger.test/seen.png";
    const painted = { id: "e2", type: "rectangle", strokeColor: "#1e1e1e", backgroundColor: `url(${address})` };
    const page = { id: "e3", type: "iframe" };
    const own = { id: "own", dataURL: "data:image/png;base64,AA==" };
    const scene = normalizeExcalidrawDocument({
      elements: [ELEMENT, painted, page],
      appState: { viewBackgroundColor: `url(${address})`, scrollX: 1 },
      files: { own, far: { id: "far", dataURL: address } },
    });
    // An address costs a colour its member but leaves the element, while the iframe and the far
    // picture go altogether.
    const shown = shownScene(scene);
    expect(shown).toEqual({
      elements: [ELEMENT, { id: "e2", type: "rectangle", strokeColor: "#1e1e1e" }],
      appState: { scrollX: 1 },
      files: { own },
    });
    expect(shown.elements[0]).toBe(ELEMENT);
  });

  it("fills a shape plainly where its lines would be countless", () => {
    // At 900 by 900 the hatching stays; a width of 1e6 turns it solid. The line has the box's size
    // as well, but a stroke width of 0 and points that run upwards to -900.
    const box = { id: "a", type: "rectangle", fillStyle: "cross-hatch", strokeWidth: 1, width: 900, height: 900 };
    const large = { ...box, width: 1e6 };
    const line = {
      ...box,
      type: "line",
      strokeWidth: 0,
      points: [
        [0, 0],
        [0, -900],
      ],
    };
    const { elements } = shownScene(normalizeExcalidrawDocument({ elements: [box, large, line] }));
    expect(elements.map((element) => (element as typeof box).fillStyle)).toEqual(["cross-hatch", "solid", "solid"]);
  });

  it("gives no element a place that the component couldn't put others beside", () => {
    const places = ["a0", "Zz", "a0V", "b01", "b0", "a10", "A", "zz", "", 3, null];
    const { elements } = shownScene(normalizeExcalidrawDocument({ elements: places.map((index) => ({ index })) }));
    const shown = ["a0", "Zz", "a0V", "b01", null];
    // An element whose index was dropped has no values left and adds nothing here, so the list is
    // shorter than the places. An index of null stays as it is.
    expect(elements.flatMap((element) => Object.values(element as object))).toEqual(shown);
  });

  it("writes the same text for a scene with pictures, however often, and for one of very many elements", async () => {
    const picture = { id: "a", dataURL: "data:image/png;base64,AA==" };
    const odd = { nested: { dataURL: "" }, dataURL: "data:,é\n", list: [1] };
    // Hard cases for cutting a picture's text at its dataURL: an id that needs escaping, a nested
    // dataURL that stands before the real one but deeper, and a two-byte letter after it. The
    // picture in odd has data that isn't plain, so it is written as ordinary JSON.
    const both = { 'b"': { nested: { dataURL: "" }, ...picture, last: "é" }, c: odd };
    for (const files of [{}, { a: picture }, { a: picture, ...both }]) {
      for (const later of [{}, { later: { nested: [1] } }]) {
        // No, one and three pictures give 1, 251 and 751 elements, which makes one, two and four
        // slices at 200 elements each. The commas between slices are thus tested too.
        const elements = Array.from({ length: Object.keys(files).length * 250 + 1 }, () => ELEMENT);
        const scene = normalizeExcalidrawDocument({ elements, files, ...later });
        // The second round finds the elements' texts already stored, and must write the same bytes
        // from them.
        for (const _ of [1, 2]) {
          expect(new TextDecoder().decode(await encodeDrawingScene(scene))).toBe(JSON.stringify(scene, null, 2));
        }
      }
    }
  });

  it.each([
    ["[]", "not-a-scene", "Invalid Excalidraw file: expected a JSON object"],
    ["3", "not-a-scene", "Invalid Excalidraw file: expected a JSON object"],
    ['{"elements":{}}', "not-a-scene", "Invalid Excalidraw file: elements must be an array"],
    ["{", "not-json", expect.any(String)],
    [`{"elements":${"[".repeat(100_000)}${"]".repeat(100_000)}}`, "too-deep", expect.any(String)],
  ])("refuses %.40s", (text, problem, message) => {
    // Bad text comes back as a value and doesn't throw, even at 100,000 nested lists, far beyond
    // the 64 levels of DRAWING_FILE_BOUNDS.
    expect(readDrawingFile(text)).toEqual({ ok: false, problem, message });
  });
});

describe("merging two versions of a drawing", () => {
  const scene = (elements: readonly object[], more: object = {}) =>
    new TextEncoder().encode(JSON.stringify({ version: 2, elements, appState: {}, files: {}, ...more }));
  // Unless given, x equals the version, so a merged element also shows whose content it carries.
  const at = (id: string, version: number, x = version) => ({ id, version, x });
  const base = scene([at("a", 1), at("b", 1), at("c", 1)]);

  it("keeps what each side drew, and the newer of two versions", () => {
    const ours = scene([at("b", 3), at("mine", 1), at("c", 2)], { files: { one: 1 } });
    const theirs = scene([at("a", 1), at("b", 2), at("theirs", 1)], { files: { two: 2 }, later: true });
    const outcome = mergeExcalidrawDrawing({ path: "a.excalidraw", base, ours, theirs });
    // The match also rules out a localBackup: b is newer here, 3 against 2, so no local edit gave
    // way.
    expect(outcome).toEqual({ kind: "clean", bytes: expect.any(Uint8Array) });
    const merged = JSON.parse(new TextDecoder().decode((outcome as { bytes: Uint8Array }).bytes));
    expect(merged).toEqual({
      version: 2,
      // Deleted here and untouched there: gone. Changed here and deleted there: somebody draws on it.
      elements: [at("b", 3), at("mine", 1), at("c", 2), at("theirs", 1)],
      appState: {},
      files: { one: 1, two: 2 },
      later: true,
    });
  });

  it("hands back what gave way, and refuses what it can't join", () => {
    const theirs = scene([at("a", 3), at("b", 1), at("c", 1)]);
    const ours = scene([at("a", 2), at("b", 1), at("c", 1)]);
    const merge = (left: Uint8Array, right: Uint8Array) =>
      mergeExcalidrawDrawing({ path: "a.excalidraw", base, ours: left, theirs: right });
    // Both sides changed a, and their version 3 beats our 2. Our file therefore comes back whole
    // beside the merged one.
    expect(merge(ours, theirs)).toMatchObject({ kind: "clean", localBackup: { bytes: ours } });
    expect(merge(scene([], { version: 3 }), scene([], { version: 4 }))).toMatchObject({
      kind: "conflict",
      reason: 'conflicting excalidraw root key "version"',
    });
    // An id that occurs twice in one file can't be matched between the sides. The single byte 123
    // is an opening brace, which is no complete JSON.
    expect(merge(scene([at("a", 1), at("a", 1)]), theirs)).toMatchObject({ kind: "conflict" });
    expect(merge(new Uint8Array([123]), theirs)).toMatchObject({ kind: "conflict", conflictBytes: theirs });
  });
});

describe("item cards in drawings", () => {
  it("reads a stored card and leaves alone what isn't ours", () => {
    expect(readDrawingCardElement(ELEMENT)).toEqual(CARD);
    expect(readDrawingCardElement({ ...ELEMENT, isDeleted: true })).toBeNull();
    expect(readDrawingCardElement({ ...ELEMENT, customData: { quimbelItemCard: { ...CARD, version: 2 } } })).toBeNull();
    expect(drawingCardLink("e1")).toBe(ELEMENT.link);
  });

  it("lets a copied card name itself, and touches nothing else", () => {
    const copy = { ...ELEMENT, id: "e2" };
    // Each differs from the copy in one condition: not marked as live by an explicit false, a
    // foreign link, no card record, and a link whose lone percent sign can't be decoded.
    const others = [
      { ...copy, id: "e3", isDeleted: undefined },
      { ...copy, id: "e4", link: "https://example.org" },
      { ...copy, id: "e5", customData: {} },
      { ...copy, id: "e6", link: "quimbel://drawing-card/%" },
      null,
    ];
    const elements = [ELEMENT, copy, ...others];
    const renew = (element: object, changes: object) => ({ ...element, ...changes });
    const relinked = relinkCopiedDrawingCards(elements, [ELEMENT], renew);
    expect(relinked).toEqual([ELEMENT, { ...copy, link: drawingCardLink("e2") }, ...others]);
    // The copy is still missing from the previous elements, but its link is right by now. With
    // nothing to renew, the same array comes back.
    expect(relinkCopiedDrawingCards(relinked, [ELEMENT], renew)).toBe(relinked);
  });

  it("knows where a turned card lies", () => {
    // A quarter turn about the centre (50, 20) makes the box 40 wide and 100 high: x from 30 to
    // 70, y from -30 to 70. The cosine isn't exactly 0, hence the comparison by closeness.
    const card = { x: 0, y: 0, width: 100, height: 40, angle: Math.PI / 2 };
    for (const [index, edge] of drawingElementBounds(card).entries())
      expect(edge).toBeCloseTo([30, -30, 70, 70][index]!);
  });
});
