import type { Hands } from "./hands";

/** Where people type beside the texts of notes. Each leads the caret to the end of what stands there. */
const FIELDS: Readonly<Record<string, (hands: Hands) => Promise<void>>> = {
  async "a property"(hands) {
    await hands.goTo("Sheet");
    const fold = hands.page.getByRole("button", { name: /^Properties/ }).first();
    if ((await fold.getAttribute("aria-expanded")) !== "true") await fold.click();
    await hands.page.locator('.prop-row[data-property-key="author"] .prop-field').click();
    await hands.keys.press("End");
  },
  async "a table"(hands) {
    await hands.goTo("Sheet");
    await hands.page.locator(".cm-table td").first().click();
    await hands.keys.press("End");
  },
  async "a list"(hands) {
    await hands.goTo("Ideas");
    await hands.page.locator('.quimbel-search-data-row [data-col-key="place"]').first().click();
    await hands.keys.press("End");
  },
  async "a text on a canvas"(hands) {
    await hands.goTo("Board");
    await hands.page.locator('.canvas-board .react-flow__node[data-id="written"]').dblclick();
    await hands.page.locator(".canvas-annotation-editor:focus").waitFor();
  },
  async "a drawing"(hands) {
    await hands.goTo("Sketch");
    const canvas = hands.page.locator(".excalidraw__canvas.interactive");
    await canvas.waitFor();
    await hands.page.locator(".excalidraw").first().focus();
    await hands.keys.press("8");
    await canvas.click({ position: { x: 200 + hands.below(300), y: 200 + hands.below(300) } });
    await hands.page.locator(".excalidraw-wysiwyg").waitFor();
    // A text that lies there already is selected, and would be replaced.
    await hands.keys.press("End");
  },
};

/** Types into one of them, mostly for longer than a crash may cost, and goes on elsewhere without ending it. */
export async function typeInField(hands: Hands): Promise<void> {
  const [name, go] = hands.pick(Object.entries(FIELDS));
  await go(hands);
  await hands.typeWords(name, 1 + hands.below(25));
  // In a drawing, the window's keys are for what is selected there.
  await hands.page.locator('[data-nav="trash"]').click();
}
