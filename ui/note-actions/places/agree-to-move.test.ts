// @vitest-environment happy-dom

import { expect, it, onTestFinished } from "vitest";
import { installEditorServices } from "../../editor/kit/services";
import { agreeToMove } from "./agree-to-move";

/**
 * One more file for each path, so the counts in the questions below equal the number of items that
 * move.
 */
const findFilesComingAlong = async (paths: readonly string[]) => paths.map((path) => `${path}.png`);
const isSecretFile = async (path: string) => path === "Notes/pay.csv";
const findNotesTelling = async () => [];
const data = { workspacePolicy: { roots: [] }, findFilesComingAlong, isSecretFile, findNotesTelling } as never;
/**
 * This one lies outside the shared folders, whereas the trip below is in “Family” already. That
 * decides which of them is news to others.
 */
const plan = { name: "Plan", path: "Notes/Plan.md" };
const trip = { name: "Trip", path: "Family/Trip.md" };

// Null stands for a move that needs no question. The heading names the last part of the
// destination, “2026”, but the people are those of the shared folder around it, “Team”.
it.each([
  [
    "a note",
    [plan],
    "Team/2026",
    [
      "Move “Plan” to “2026”?",
      "Everybody with whom “Team” is shared gets it.",
      "1 file that it shows from elsewhere comes along.",
    ],
  ],
  [
    "several",
    [plan, trip],
    "Team",
    [
      "Move 2 items to “Team”?",
      "Everybody with whom “Team” is shared gets them.",
      "2 files that they show from elsewhere come along.",
    ],
  ],
  ["what others have already", [trip], "Family/Old", null],
  ["a private note", [{ ...plan, isWithheld: true }], "Team", null],
  ["a note to where nobody else is", [trip], "Notes", null],
])("says who gets what somebody moves: %s", async (_, files, folder, question) => {
  // The installation returns its own undoing, which runs when the test ends, so that no test sees
  // the shared folders of another.
  onTestFinished(installEditorServices({ listSharedFolders: async () => ["Team", "Family"] }));
  // Not awaited yet, as the promise settles only once a button is pressed.
  const answer = agreeToMove(data, files, folder);
  if (question === null) return expect(await answer).toEqual({});
  // Polled, because the dialog opens after several awaits and the number of files that come along
  // may arrive later still.
  for (const text of question) await expect.poll(() => document.body.textContent).toContain(text);
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Cancel")!.click();
  // Null means that the files stay. An empty object, as above, lets the move go on.
  expect(await answer).toBeNull();
});

it("asks before links tell others where something is now, in the question that there may be already", async () => {
  // “Divorce” is in no shared folder. Nobody new gets the note, and only the links are left to ask
  // about.
  onTestFinished(installEditorServices({ listSharedFolders: async () => ["Team"] }));
  const telling = { ...(data as object), findNotesTelling: async () => ["shared"] } as never;
  const answer = agreeToMove(telling, [plan], "Divorce");
  const question =
    "1 shared note links to “Plan”. If you update it, people with access will see where that is now: “Divorce”.";
  await expect.poll(() => document.body.textContent).toContain(question);
  const press = async (name: string) => {
    const find = () => [...document.querySelectorAll("button")].find(({ textContent }) => textContent === name);
    await expect.poll(() => find()?.ariaDisabled ?? find()?.disabled).toBeFalsy();
    find()!.click();
  };
  // Declining is not cancelling: the move goes on, and the answer says that links in shared notes
  // keep their text.
  await press("Leave shared notes unchanged");
  expect(await answer).toEqual({ tellsOthers: false });

  const move = agreeToMove(telling, [plan], "Team");
  await expect.poll(() => document.body.textContent).toContain("Move “Plan” to “Team”?");
  const label = () => document.querySelector("label");
  // The checkbox stays hidden until the search has found notes that would tell something. While it
  // is hidden, the answer would say nothing about links.
  await expect.poll(() => label()?.hidden).toBe(false);
  label()!.querySelector("input")!.checked = true;
  await press("Move");
  expect(await move).toEqual({ tellsOthers: true });
});

it("doesn't say that others get what belongs to a private note", async () => {
  onTestFinished(installEditorServices({ listSharedFolders: async () => ["Team"] }));
  // The move is allowed without a dialog, and a message alone tells that sharing doesn't extend to
  // this file. Not being a note, it can't say so itself, so the data layer is asked.
  expect(await agreeToMove(data, [{ name: "pay.csv", path: "Notes/pay.csv" }], "Team")).toEqual({});
  expect(document.body.textContent).toContain("“pay.csv” belongs to a private note: nobody else gets it.");
});

it.each([
  ["itself", "Family"],
  ["with the folder around it", "Home"],
])("lets no shared folder go into another one: %s", async (_, path) => {
  // “Home” isn't shared itself but holds “Home/Garden”, which would land in “Team” along with it.
  onTestFinished(installEditorServices({ listSharedFolders: async () => ["Team", "Family", "Home/Garden"] }));
  expect(await agreeToMove(data, [{ name: path, path }], "Team/2026")).toBeNull();
  expect(document.body.textContent).toContain("A shared folder can’t go into another one.");
  // The refusal comes before any dialog is built, so there is nothing to confirm.
  expect(document.querySelector("[role=alertdialog], [role=dialog]")).toBeNull();
});
