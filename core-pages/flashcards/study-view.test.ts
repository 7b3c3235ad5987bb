// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { flushOpenDocuments } from "../../ui/note-session/open-documents";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { openTestVault } from "../../ui/vault/data-layer/test-vault";
import { createSharedWorkspacePolicy } from "../../ui/vault/data-layer/workspace/workspace-policies";
import { installActiveDataLayer } from "../../ui/vault/data-layer/workspace-scope";
import { fileKeyOf } from "../../ui/vault/index/path-rules";
import type { StudyCard } from "./card-loader";
import { mount } from "./index";
import { StudyQuestion, type StudyViewPorts } from "./study-view";

// Drives the question directly, without a page around it. Space has two meanings here: it reveals
// the answer first and rates the card afterwards.
it("answers a card once for each press, however long the key is held", () => {
  // The empty language keeps the explanation from being drawn and the empty list leaves no
  // context, so `rate` is the one port that this test needs.
  const card = { noteId: "a", front: "q", back: "a", language: "", contexts: [], conjugation: null, frontmatter: {} };
  const rate = vi.fn();
  const { element } = new StudyQuestion(card as unknown as StudyCard, "front", { rate } as unknown as StudyViewPorts);
  const press = (key: string, repeat = false) =>
    element.dispatchEvent(new KeyboardEvent("keydown", { key, repeat, cancelable: true }));
  press(" ");
  press(" ", true);
  // By now the answer is revealed, so a fresh "1" would rate the card. This one is refused only
  // because it repeats.
  press("1", true);
  expect(rate).not.toHaveBeenCalled();
  // A new press of Space on a revealed card counts as "Good", which is 3.
  press(" ");
  expect(rate.mock.calls).toEqual([[3]]);
});

// The window has it, but not every Node that runs the tests.
Map.groupBy ??= <K, T>(items: Iterable<T>, keyOf: (item: T, index: number) => K) => {
  const groups = new Map<K, T[]>();
  // Groups stand in the order in which their keys first turn up, and items keep their order within
  // a group, as with the built-in method.
  for (const [at, item] of [...items].entries()) {
    const key = keyOf(item, at);
    groups.set(key, [...(groups.get(key) ?? []), item]);
  }
  return groups;
};

// Goes through a whole session as a viewer of a shared folder. The answer must be dropped with a
// notice, neither written to the note nor reported as a failure that holds the person back.
it("tells whoever may only read cards that answers aren't kept, and lets them leave", async () => {
  const { data, text } = await openTestVault({ "Ours/a.md": "---\nid: a\ntype: flashcard\nfront: q\nback: a\n---\n" });
  installActiveDataLayer(data);
  const roots = [{ rootScopeId: "r", localMountPath: "Ours" }];
  data.setWorkspacePolicy(
    createSharedWorkspacePolicy({ originVaultId: "v", role: "viewer", controlGeneration: 1, roots }),
  );
  const container = document.body.appendChild(document.createElement("div"));
  const page = mount(container, { setTitle() {}, setContext() {} } as unknown as PageContext);
  const press = async (label: string) => {
    const isIt = (button: HTMLElement) => button.textContent?.startsWith(label);
    // Waits until the button is there, since each step draws the next one later. The start of the
    // text has to do, because a rating button also holds its interval and its key after the label.
    (await vi.waitUntil(() => [...document.querySelectorAll("button")].find(isIt))).click();
  };
  for (const label of ["Review all", "Start", "Reveal", "Good"]) await press(label);
  // The summary can appear while an answer is still on its way. Waiting until "Saving" is gone
  // makes sure that the checks below see the final state.
  await vi.waitUntil(
    () => container.textContent?.includes("Session complete") && !/Saving/.test(container.textContent),
  );
  expect(document.body.textContent).toContain("your answers aren't kept");
  // The test fails if this rejects, so it shows that nothing unsaved is left to keep the person
  // here.
  await flushOpenDocuments();
  expect(await text("Ours/a.md")).not.toContain("Reviews");
  page.destroy?.();
  installActiveDataLayer(null);
  await data.shutdown();
});

// Changes the vault in the middle of a session: the card on the screen is corrected, one that is
// still to come is deleted and the other one is reworded.
it("asks no card that was deleted meanwhile, and others as they were corrected", async () => {
  const card = (id: string) => `---\ntype: flashcard\nfront: front ${id}\nback: back\n---\n`;
  const { data } = await openTestVault(Object.fromEntries(["a", "b", "c"].map((id) => [`${id}.md`, card(id)])));
  installActiveDataLayer(data);
  const container = document.body.appendChild(document.createElement("div"));
  const page = mount(container, { setTitle() {}, setContext() {} } as unknown as PageContext);
  const press = async (label: string) => {
    const isIt = (button: HTMLElement) => button.textContent?.startsWith(label);
    (await vi.waitUntil(() => [...document.querySelectorAll("button")].find(isIt))).click();
  };
  const question = () => container.querySelector(".flashcard-question")?.textContent;
  for (const label of ["Review all", "Start"]) await press(label);
  // The order is shuffled, so the test learns from the screen which card came first. The text is
  // "front a", "front b" or "front c", and its last letter is the id.
  const first = (await vi.waitUntil(question)).at(-1)!;
  await data.update(fileKeyOf(`${first}.md`), { front: "corrected" });
  await vi.waitUntil(() => question() === "corrected");
  // Neither of these was asked yet. Whichever comes first in the queue, the deleted one has to be
  // passed over and "mended" has to be the next question.
  const [gone, last] = ["a", "b", "c"].filter((id) => id !== first);
  await data.delete_(fileKeyOf(`${gone}.md`));
  await data.update(fileKeyOf(`${last}.md`), { front: "mended" });
  for (const label of ["Reveal", "Good"]) await press(label);
  await vi.waitUntil(() => question() === "mended");
  for (const label of ["Reveal", "Good"]) await press(label);
  // Three cards were queued, but the deleted one doesn't count as reviewed.
  await vi.waitUntil(() => container.textContent!.includes("2 reviewed"));
  page.destroy?.();
  installActiveDataLayer(null);
  await data.shutdown();
});

// Holds back the loading of the second card while the answer to the first one fails. In that gap
// the first card must not offer its ratings again.
it("asks no card again whose answer couldn't be saved while the next one loads", async () => {
  const card = (id: string) => `---\nid: ${id}\ntype: flashcard\ntitle: ${id}\nfront: ${id}\nback: back\n---\n`;
  const { data } = await openTestVault(Object.fromEntries(["a", "b"].map((id) => [`${id}.md`, card(id)])));
  installActiveDataLayer(data);
  // Taken before the spy replaces the method, so that the mock can still reach the real one
  // without calling itself.
  const get = data.get.bind(data);
  let loadNext = () => {};
  const isWanted = new Promise<void>((resolve) => {
    loadNext = resolve;
  });
  const read = vi.spyOn(data, "get").mockImplementation(async (id) => {
    // The running call is already in the list, so the first read sees a length of 1 and passes.
    // Later reads wait until `loadNext` is called.
    if (read.mock.calls.length > 1) await isWanted;
    return get(id);
  });
  // Fails a single time; later calls reach the real method again.
  vi.spyOn(data, "reviewFlashcard").mockRejectedValueOnce(new Error("The disk is full."));
  const container = document.body.appendChild(document.createElement("div"));
  const page = mount(container, { setTitle() {}, setContext() {} } as unknown as PageContext);
  const press = async (label: string) => {
    const isIt = (button: HTMLElement) => button.textContent?.startsWith(label);
    (await vi.waitUntil(() => [...document.querySelectorAll("button")].find(isIt))).click();
  };
  for (const label of ["Review all", "Start", "Reveal", "Good"]) await press(label);
  await vi.waitUntil(() => container.textContent?.includes("The disk is full."));
  // The failure has been drawn, but the next card is still held back. A rating button here would
  // let the first card be answered twice.
  expect(container.querySelector(".flashcard-rating")).toBeNull();
  // Opens the gate, after which the session has to go on to the next question in spite of the
  // failure.
  loadNext();
  await vi.waitUntil(() => container.querySelector(".flashcard-question"));
  page.destroy?.();
  installActiveDataLayer(null);
  await data.shutdown();
});
