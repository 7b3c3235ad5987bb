/*
 * Sets up import routines through the settings and runs them against small tables, comparing the
 * notes on disk after each step. The first test goes by hand through choosing a file, preview,
 * selection and applying, with tables of two weeks. The second lets a routine follow a file of the
 * vault and write by itself, which needs an approval and a chosen device first. Rows find their
 * notes by the `customer` property, so the customer numbers tie tables and notes together.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";

const ada = "---\nid: ada\ntitle: Ada\ncustomer: A-1\nstage: lead\n---\nHers";
const old = "---\nid: old\ntitle: Old\ncustomer: A-2\n---\nHis";
/**
 * Two lines stand above the header, which makes it row 3 of the file and the first record row 4.
 * The row numbers in the tests count this way.
 */
const csv = (...rows: string[]) => ({
  name: "customers.csv",
  mimeType: "text/csv",
  // As spreadsheets of other countries write it, with the words of a bank above the table.
  buffer: Buffer.from(["\ufeffAccount;DE12", "", "No;Name;Stage;Since", ...rows, ""].join("\r\n")),
});

/**
 * Leaves a new routine open with its name filled in and no source chosen yet, as the two tests go
 * different ways from there.
 */
async function beginRoutine(page: Application["page"]): Promise<void> {
  await page.getByText("Customers").waitFor();
  await page.getByRole("button", { name: "Settings" }).click();
  await page.getByRole("tab", { name: "Import routines" }).click();
  await page.getByRole("button", { name: "New routine" }).click();
  await page.getByLabel("Routine name").fill("Customers");
}

it("imports the same table every week, and changes only what was seen and chosen", async () => {
  const application = await Application.visit({ "Customers/Ada.md": ada, "Customers/Old.md": old });
  const { page } = application;
  await beginRoutine(page);
  // One row for each case: a known customer with another stage, a new one whose quoted name
  // contains the separator, another new one, and one whose date is written unlike the others. The
  // last is row 7, as the message below says.
  const firstWeek = csv(
    "A-1;Ada;won;2025-01-31",
    '"A-3";"Max; Moritz";lead;2025-02-01',
    "A-4;Eve;lead;2025-02-02",
    "A-5;Bob;lead;31.12.2025",
  );
  await page.getByLabel("Choose a sample file").setInputFiles(firstWeek);
  await page.getByText("4 rows").waitFor();
  // Without `exact`, the name would also match other buttons that contain "Next".
  const next = page.getByRole("button", { name: "Next", exact: true });
  await next.click();
  await page.getByPlaceholder("Sales/Prospects").fill("Customers");
  await page.keyboard.press("Tab");
  await page.getByText("2 notes in reach.").waitFor();
  await page.getByLabel("Matching note property").selectOption("customer");
  await next.click();
  await page.getByRole("button", { name: "All", exact: true }).click();
  await page.getByText("“31.12.2025” in row 7 can't be read.").waitFor();
  await page.getByLabel("Keep a history").nth(1).check();
  await next.click();
  await page.getByLabel("Create a new note when no note has this identity").check();
  await page.getByPlaceholder("Sales/Prospects").fill("Customers");
  await page.getByRole("button", { name: "Save routine" }).click();
  await page.getByRole("button", { name: "Run it" }).click();

  // The texts of all status filters are compared as one list, so a status that isn't expected
  // fails the check as well as a wrong count.
  const preview = async (file: ReturnType<typeof csv>, rows: readonly string[]) => {
    await page.getByLabel("Choose import source file").setInputFiles(file);
    await page.getByRole("button", { name: "Preview changes" }).click();
    await page.getByRole("heading", { name: "Preview changes" }).waitFor();
    const filters = page.getByRole("group", { name: "Filter import rows by status" }).getByRole("button");
    await expect.poll(() => filters.allInnerTexts()).toEqual(rows);
  };
  // The label of the button goes on after "Make", hence the pattern. Returning only once the
  // results are shown lets the callers read the files right away.
  const apply = async () => {
    await page.getByRole("button", { name: /^Make / }).click();
    await page.getByTestId("confirm-dialog-confirm").click();
    await page.getByRole("heading", { name: "Import results" }).waitFor();
  };
  // Two new ones are A-3 and A-4, the changed one is A-1, and A-5 can't be read because of its
  // date.
  await preview(firstWeek, ["All 4", "New 2", "Changed 1", "Can't be read 1"]);
  // Row 6 is A-4, Eve. Without her, one of the two new notes is created, and the second week has
  // to offer her again.
  await page.getByLabel("Select row 6").uncheck();
  // A preview alone must not write anything.
  expect(await application.read("Customers/Ada.md")).toBe(ada);
  await apply();
  await page.getByText("1 updated · 1 created").waitFor();
  // The stage is replaced where it stood and `Since` is added as the last property. The lines
  // between them are left open, but the text of the note has to end the file unchanged.
  expect(await application.read("Customers/Ada.md")).toMatch(
    /customer: A-1\nstage: won\n(?:.*\n)*Since: 2025-01-31\n---\nHers$/,
  );
  expect(await application.read("Customers/Max; Moritz.md")).toContain("customer: A-3\n");
  // Customer A-2 isn't in the table, and a note without a row stays as it is.
  expect(await application.read("Customers/Old.md")).toBe(old);

  await page.getByRole("button", { name: "Back to routines" }).click();
  await page.getByRole("button", { name: "Run Customers" }).click();
  const secondWeek = csv("A-1;Ada;lost;2025-01-31", 'A-3;"Max; Moritz";lead;2025-02-01', "A-4;Eve;lead;2025-02-02");
  // A-1 has another stage, A-3 is as it was imported, and A-4 is still new because she was left
  // out the week before.
  await preview(secondWeek, ["All 3", "New 1", "Changed 1", "Unchanged 1"]);
  await apply();
  expect(await application.read("Customers/Ada.md")).toContain("stage: lost\n");
  expect(await application.read("Customers/Eve.md")).toContain("customer: A-4\n");
  await page.getByRole("button", { name: "Create fresh preview" }).click();
  // What has just been applied must not be proposed again, so all three rows now count as
  // unchanged.
  await page.getByRole("button", { name: "Unchanged 3" }).waitFor();

  await page.getByRole("button", { name: "Open note Ada" }).click();
  await page.getByRole("button", { name: "History" }).click();
  await page.getByRole("tab", { name: "Property History" }).click();
  const changes = page.getByRole("complementary", { name: "History" }).getByRole("listitem");
  await expect.poll(() => changes.count()).toBe(3);
  // Newest first: the second week, the first week, and the value that the note had before any
  // import. The second line of each entry holds the change.
  expect((await changes.allInnerTexts()).map((text) => text.split("\n")[1])).toEqual([
    "won → lost",
    "lead → won",
    "lead",
  ]);
  await page.getByRole("button", { name: "Whole run" }).first().click();
  await page.getByText("1 retained property change").waitFor();
});

it("imports a file of the vault by itself once this device may, and leaves alone what was changed by hand since", async () => {
  const application = await Application.visit({
    "Customers/Ada.md": ada,
    "Lists/customers.csv": "No,Stage\nA-1,won\n",
  });
  const { page } = application;
  const write = (name: string, text: string) => writeFile(path.join(application.vault, name), text);
  await beginRoutine(page);
  await page.getByLabel("A file in this vault").check();
  await page.getByLabel("Vault file").selectOption("Lists/customers.csv");
  await page.getByText("1 row", { exact: false }).waitFor();
  const next = page.getByRole("button", { name: "Next", exact: true });
  await next.click();
  await page.getByPlaceholder("Sales/Prospects").fill("Customers");
  await page.keyboard.press("Tab");
  await page.getByLabel("Matching note property").selectOption("customer");
  await next.click();
  await page.getByRole("button", { name: "All", exact: true }).click();
  await next.click();
  // The step in between, which offers to create notes, is passed with nothing ticked. That matters
  // below for the row of A-9.
  await next.click();
  await page.getByLabel("Apply automatically").check();
  await page.getByRole("button", { name: "Save routine" }).click();
  await page.getByRole("button", { name: "Back to routines" }).click();
  await page.getByText("Approval required").waitFor();
  await page.getByRole("button", { name: "Approve automatic writes" }).click();
  await page.getByTestId("confirm-dialog-confirm").click();
  await page.getByText("Runner device required").waitFor();
  // The approval alone isn't enough: until this device is chosen as well, the note has to stay
  // untouched.
  expect(await application.read("Customers/Ada.md")).toBe(ada);
  await page.getByRole("button", { name: "Use this device" }).click();
  await page.getByTestId("confirm-dialog-confirm").click();
  await expect.poll(() => application.read("Customers/Ada.md")).toContain("stage: won");
  await page.getByText("Automatic apply ready").waitFor();
  await page.getByText("Done ·").waitFor();

  // Another program changes the file: a row more, and the same row as before.
  await write("Customers/Ada.md", (await application.read("Customers/Ada.md"))!.replace("won", "asleep"));
  // This note is new in the folder and has to be there before the table names its customer, or the
  // row of A-2 could find nothing to match.
  await write("Customers/Old.md", old);
  // The stage of A-1 differs from the last import, so it replaces even what was written by hand.
  // A-2 matches the note just added, and A-9 matches none: two notes updated, one row left out.
  await write("Lists/customers.csv", "No,Stage\nA-1,lost\nA-2,won\nA-9,won\n");
  await expect.poll(() => application.read("Customers/Old.md")).toContain("stage: won");
  await expect.poll(() => application.read("Customers/Ada.md")).toContain("stage: lost");
  // Not before it has ended.
  await page.getByText("2 notes updated · 1 row left out").waitFor();

  // The routine goes on in a folder that gets another name, once it may.
  await page.getByRole("treeitem", { name: "Customers" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Rename" }).click();
  await page.keyboard.press("Control+A");
  // The line break is typed as Enter and ends the renaming.
  await page.keyboard.type("Clients\n");
  await page.getByText("Approval required: the import routine “Customers” has changed").waitFor();
  // The folder is part of what was approved, so its new name asks for the approval again before
  // the routine may write.
  await page.getByRole("status").getByRole("button", { name: "Approve automatic writes" }).click();
  await page.getByTestId("confirm-dialog-confirm").click();
  // Only A-2 differs from the import before, hence the one updated note.
  await write("Lists/customers.csv", "No,Stage\nA-1,lost\nA-2,lost\n");
  await expect.poll(() => application.read("Clients/Old.md")).toContain("stage: lost");
  await page.getByText("1 note updated").waitFor();

  // The table stays as it is this time, and only the note is changed by hand. After the restart
  // the routine looks at both again and has no new value to bring.
  await write("Clients/Ada.md", (await application.read("Clients/Ada.md"))!.replace("lost", "asleep"));
  await application.restart();
  await application.page.getByRole("tab", { name: "Import routines" }).click();
  // Waiting for the refreshed preview makes sure that the routine has looked at the note before
  // the last check. Otherwise "asleep" might be found just because nothing had run yet.
  await application.page.getByText("Preview refreshed ·").waitFor();
  expect(await application.read("Clients/Ada.md")).toContain("stage: asleep");
});
