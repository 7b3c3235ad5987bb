/*
 * Drives the real application window over files that came from elsewhere. The first test opens
 * tables, workbooks and broken Office files one after another and waits for the text that each
 * should show. The second plants an e-mail full of remote references, counts what reaches a local
 * server and the failed requests of the window, then saves its attachment and converts it twice.
 * Its checks build on one another: the counts must be empty before remote images are loaded, and
 * the file must be kept for the second conversion.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, it, onTestFinished } from "vitest";
import { sheetData, testWorkbook, textCell } from "../../ui/import/ooxml/test-package";
import { pickVault } from "../driven-application";
import { Application } from "./application";

/**
 * The name matches as a part of the item's label, so the files of a test need names that don't
 * contain one another.
 */
const openFile = (page: Page, name: string) => page.getByRole("treeitem", { name }).click();

it("shows tables of every encoding, workbooks, and one sentence for what is none", async () => {
  const compound = new Uint8Array(1024);
  compound.set([0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1]);
  // Each file carries one difficulty: the table has a byte order mark, semicolons and a line break
  // inside quotes, the workbook a hidden first sheet, and bomb.docx a part that unpacks to seven
  // million bytes.
  const { page } = await Application.visit({
    "leads.csv": '\ufeffName;City\r\nÉmile;"New\r\nYork"\r\n',
    "plan.xlsx": testWorkbook({
      sheets: { Tasks: sheetData([1, textCell("A1", "Paint")]), Costs: sheetData([1, textCell("A1", "200")]) },
      states: { Tasks: "hidden" },
    }),
    "old.xlsx": compound,
    "bomb.docx": testWorkbook({ sheets: { A: "" }, parts: { "word/a.xml": new Uint8Array(7_000_000) } }),
    "text.docx": "text",
  });

  await openFile(page, "leads.csv");
  await page.getByText("semicolon delimiter (detected)").waitFor();
  await page.getByRole("gridcell", { name: "Émile" }).waitFor();
  // A wrong choice has to end in a sentence instead of garbled cells, and going back to automatic
  // detection has to bring the table back.
  await page.getByLabel("Encoding").selectOption("UTF-16 LE");
  await page.getByText("The chosen encoding does not match the file.").waitFor();
  await page.getByLabel("Encoding").selectOption("Auto encoding");
  await page.getByRole("gridcell", { name: "Émile" }).waitFor();

  await openFile(page, "plan.xlsx");
  // Costs is the second sheet, so seeing 200 without choosing a tab means that the hidden Tasks
  // was passed over at first.
  await page.getByRole("gridcell", { name: "200" }).waitFor();
  await page.getByRole("tab", { name: "Tasks (hidden)" }).click();
  await page.getByRole("gridcell", { name: "Paint" }).waitFor();

  for (const [name, sentence] of [
    ["old.xlsx", "This is not an Open XML workbook"],
    ["bomb.docx", "This file is too large or too complex to preview safely."],
    ["text.docx", "This file is damaged or uses an unsupported Office format."],
  ] as const) {
    await openFile(page, name);
    // Filtering by the sentence keeps an alert of the file opened before from being taken for this
    // one.
    await page.getByRole("alert").filter({ hasText: sentence }).waitFor();
  }
});

it("shows an e-mail without asking the web, and makes one note of it however often it is converted", async () => {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    requests.push(request.url ?? "");
    response.setHeader("Content-Type", "image/svg+xml").end('<svg xmlns="http://www.w3.org/2000/svg"/>');
  });
  // Port 0 lets the system pick a free port, which address() knows only once the server is
  // listening.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const host = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Each reference has a path of its own, so an entry in requests tells which way out was taken.
  const body = `<script>fetch("${host}/script")</script><body onload="fetch('${host}/load')" background="${host}/ground">
    <link rel="stylesheet" href="${host}/style"><form action="${host}/form"><button>Send</button></form>
    <a href="javascript:fetch('${host}/link')">trap</a> <a href="https://example.com/plan">the plan</a>
    <img src="${host}/image" onerror="fetch('${host}/error')"><img src="https://tracker.invalid/pixel">`;
  const mail = [
    ...["From: Ann <ann@example.com>", "Subject: Plan", "Message-ID: <1@example.com>", "MIME-Version: 1.0"],
    ...['Content-Type: multipart/mixed; boundary="x"', "", "--x", "Content-Type: text/html", "", body],
    ...["--x", "Content-Type: text/plain", "Content-Disposition: attachment; filename=notes.txt", "", "new", "--x--"],
  ].join("\r\n");
  const application = await Application.prepare({ files: { "Plan.eml": mail, "notes.txt": "mine" } });
  const opened = path.join(path.dirname(application.vault), "opened");
  const opener = path.join(path.dirname(application.vault), "bin/xdg-open");
  // Instead of starting a browser, the script writes the address it is given into a file that the
  // test can read. It needs the executable mode to be run.
  await writeFile(opener, `#!/bin/sh\nprintf '%s' "$1" > "${opened}"\n`, { mode: 0o755 });
  await application.open();
  const { page } = application;
  await pickVault(page);

  const asked: string[] = [];
  page.on("requestfailed", (request) => {
    // What a policy has refused never left the window.
    const reason = request.failure()?.errorText;
    // The host ends in .invalid and can't be resolved, so a request that was let through fails for
    // a reason other than "csp" and is counted.
    if (request.url().includes("tracker") && reason !== "csp") asked.push(String(reason));
  });
  await openFile(page, "Plan.eml");
  const message = page.frameLocator("iframe").frameLocator("iframe");
  await message.getByText("the plan").click();
  await expect.poll(() => readFile(opened, "utf8").catch(() => "")).toBe("https://example.com/plan");
  await message.getByText("trap").click();
  // Compared after both clicks, so neither showing the message nor following its script link may
  // have asked for anything.
  expect([requests, asked]).toEqual([[], []]);
  await page.getByRole("button", { name: "Load remote images" }).click();
  // Sorted, as the two may arrive in either order. The style sheet, the script and the handlers
  // must still be missing.
  await expect.poll(() => [...requests].sort()).toEqual(["/ground", "/image"]);
  await expect.poll(() => asked).toHaveLength(1);

  await page.getByRole("button", { name: "Save notes.txt to vault" }).click();
  await page.getByText("Saved notes (2).txt").waitFor();
  expect(await readFile(path.join(application.vault, "notes.txt"), "utf8")).toBe("mine");

  await page.getByRole("button", { name: "Convert to note" }).click();
  await page.getByRole("button", { name: "Keep file" }).click();
  await page.getByText("Email converted to a note.").waitFor();
  await openFile(page, "Plan.eml");
  await page.getByRole("button", { name: "Convert to note" }).click();
  await page.getByText("This email has already been converted to a note.").waitFor();
  const notes = (await readdir(application.vault)).filter((name) => name.endsWith(".md"));
  expect(notes).toEqual(["Plan.md"]);
  const note = await readFile(path.join(application.vault, "Plan.md"), "utf8");
  // The folder between email and the file name is matched by pattern, since the test can't foresee
  // it. Without a match the path is the vault itself, and reading that as a file fails.
  const [, attachment = ""] = /\[\[(attachments\/email\/[\w-]+\/notes\.txt)\]\]/.exec(note) ?? [];
  expect(await readFile(path.join(application.vault, attachment), "utf8")).toBe("new");
});
