/*
 * Checks the sentences about who can read an import's results against a small vault with one
 * shared folder. Each case picks the table, the template and the operations; the target folder is
 * Team throughout, so whatever is created without a private table or template goes to its readers.
 */
import { expect, it, onTestFinished } from "vitest";
import { installEditorServices } from "../../../ui/editor/kit/services";
import type { ImportPreviewOperation } from "../../../ui/import/preview/contracts";
import { testRoutine } from "../../../ui/import/routines/test-routine";
import { noteText, openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { describeReaders } from "./describe-readers";

/**
 * The words for the readers of the shared folder; the sentences must contain them exactly.
 */
const TEAM = "everybody with whom “Team” is shared";
/**
 * The operations carry no more than is read of them: the kind, and for an update the note's id.
 */
const update = (id: string) => ({ kind: "update", note: { id } }) as ImportPreviewOperation;
const create = { kind: "create" } as ImportPreviewOperation;

it.each([
  ["open.csv", null, [update("ann"), create], [`What is updated and created also goes to ${TEAM}.`]],
  ["open.csv", null, [update("bob"), create], [`What is created also goes to ${TEAM}.`]],
  ["open.csv", null, [update("bob"), update("mine")], []],
  [
    "open.csv",
    "t",
    [update("ann"), create],
    [`What is updated also goes to ${TEAM}.`, "New notes are private, like the template."],
  ],
  ["pay.csv", null, [update("ann")], [`“pay.csv” is private, but ${TEAM} can read what it changes in existing notes.`]],
  [
    ...["pay.csv", "t", [update("bob"), create]],
    [
      "“pay.csv” is private, but the assistant and plug-ins can read what it changes in existing notes.",
      "New notes are private, like the table.",
    ],
  ],
] as [string, string | null, ImportPreviewOperation[], string[]][])(
  "says who can read what an import writes: %s, template %s",
  async (assetPath, templateId, operations, sentences) => {
    // Makes Team the one shared folder. Own is not in it, so an update of “bob” reaches nobody
    // else.
    onTestFinished(installEditorServices({ listSharedFolders: async () => ["Team"] }));
    // “pay.csv” is embedded in a private note, and “open.csv” in none. “mine” lies in the shared
    // folder but is private itself, which is why updating it adds no sentence.
    const { data } = await openTestVault({
      ...{ "open.csv": "", "pay.csv": "" },
      "Pay.md": noteText("p", "Pay", "![[pay.csv]]", "private: true\n"),
      "T.md": noteText("t", "T", "", "private: true\ntemplate: true\n"),
      "Team/Ann.md": noteText("ann", "Ann", ""),
      "Team/Mine.md": noteText("mine", "Mine", "", "private: true\n"),
      "Own/Bob.md": noteText("bob", "Bob", ""),
    });
    onTestFinished(() => data.shutdown());
    const routine = testRoutine();
    // Only the parts that the cases differ in are replaced; the rest comes from the test routine.
    const parts = {
      source: { ...routine.source, assetPath, filePerRun: false },
      create: { ...routine.create, folder: "Team", templateId },
    };
    expect(await describeReaders(data, parts, operations)).toEqual(sentences);
  },
);
