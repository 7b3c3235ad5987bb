/*
 * Measures in a browser page how long a note takes from creating its editor pane to showing its
 * text. openVault fills a test vault with two notes of the same body, one of them with extra
 * properties, and keeps its data layer in a module variable. openPane mounts a fresh pane over
 * that vault in each round, so openVault must have finished first.
 */
import { createEditorPane } from "../../../ui/editor/pane/editor-pane";
import { createBlockBacklinks, createNoteRename, createPaneData } from "../../../ui/editor/pane/vault-pane-data";
import { installVaultSchema } from "../../../ui/shell/vault-schema";
import type { DataLayerInternals } from "../../../ui/vault/data-layer/internals";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../../ui/vault/data-layer/workspace-scope";

const ROUNDS = 15;
const BODY = Array.from({ length: 200 }, (_, line) => `A plain sentence with **strong** words, number ${line}.`).join(
  "\n\n",
);

let data: DataLayerInternals;

async function openVault(properties: number): Promise<void> {
  const values = ["text", "12", "2026-01-31", "true", "[one, two]"];
  // The five kinds of value repeat in turn: field0 and field5 are both text, field4 is a list.
  const header = Array.from({ length: properties }, (_, index) => `field${index}: ${values[index % values.length]}`);
  const vault = await openTestVault({
    "Plain.md": `---\nid: plain\ntitle: Plain\n---\n${BODY}`,
    "Full.md": `---\nid: full\ntitle: Full\n${header.join("\n")}\n---\n${BODY}`,
  });
  data = vault.data;
  installActiveDataLayer(data);
  installVaultSchema(data);
}

/** The median time until the text is on the screen. */
async function openPane(noteId: string, showsProperties: boolean): Promise<number> {
  localStorage.setItem("quimbel-properties-open", JSON.stringify({ note: showsProperties }));
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const el = document.createElement("div");
    el.style.height = "800px";
    document.body.replaceChildren(el);
    const start = performance.now();
    const pane = createEditorPane({
      el,
      noteId,
      vault: data,
      data: createPaneData(data),
      renameNote: createNoteRename(data),
      blockBacklinks: createBlockBacklinks(data),
      features: { sidePanel: true, inlineProperties: true, fileWatch: true },
    });
    // Looks once per frame, and goes on for as long as the first line has no text.
    while (!el.querySelector(".cm-line")?.textContent) await nextFrame();
    // The frame after the one in which the text came is painted.
    await nextFrame();
    times.push(performance.now() - start);
    pane.destroy();
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  // With 15 rounds this is index 7 of the sorted times, so a slow first round hardly moves the
  // result.
  return times.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? 0;
}

const nextFrame = () => new Promise(requestAnimationFrame);

Object.assign(globalThis, { openVault, openPane });
