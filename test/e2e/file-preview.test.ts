/*
 * Shows files that aren't notes and checks how they are opened, refreshed and run. The first test
 * prepares a vault without starting the application, lays small shell scripts beside it that
 * answer in place of the system's tools, and then opens it. What those scripts write down is the
 * evidence of what was passed to them. The second test looks into the frame of an HTML page before
 * and after its folder is allowed to take part.
 */
import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { pickVault } from "../driven-application";
import { Application } from "./application";

it("opens a document in the system's application by its path alone, whatever its name says", async () => {
  // A shell would read this name as two commands. It has to arrive as one argument.
  const name = "a; touch x.doc";
  const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-applications-"));
  // Registered as soon as the folder exists, so it is removed even if a later step fails.
  onTestFinished(() => rm(folder, { recursive: true }));
  const application = await Application.prepare({
    files: { [name]: "old format", Makefile: "all:\n\techo hello\n" },
    env: { XDG_DATA_HOME: folder },
  });
  const programs = path.join(path.dirname(application.vault), "bin");
  const opener = path.join(programs, "xdg-open");
  // Writes the number of arguments first and then each on its own line. One path thus gives "1", a
  // line break and the path.
  await writeFile(opener, `#!/bin/sh\nprintf '%s\\n' "$#" "$@" > "${folder}/opened"\n`);
  await chmod(opener, 0o755);
  const types = path.join(programs, "xdg-mime");
  // Knows a program for Word documents alone. For another type it prints nothing and fails, so
  // Makefile gets no program from it.
  await writeFile(types, `#!/bin/sh\n[ "$3" = application/msword ] && echo writer.desktop\n`);
  await chmod(types, 0o755);
  await mkdir(path.join(folder, "applications"));
  await writeFile(path.join(folder, "applications/writer.desktop"), "[Desktop Entry]\nName=Writer\n");
  // The scripts and the desktop entry have to be in place before the application starts.
  await application.open();
  const { page } = application;
  await pickVault(page);

  await page.getByRole("treeitem", { name }).click();
  await page.getByText("Writer opens it on this device.").waitFor();
  await page.getByRole("button", { name: "Open in default app" }).click();
  const question = page.getByRole("dialog", { name: "Open in default app?" });
  await question.getByRole("note").waitFor();
  await question.getByRole("button", { name: "Open" }).click();
  await expect
    .poll(() => readFile(path.join(folder, "opened"), "utf8").catch(() => ""))
    .toBe(`1\n${path.join(application.vault, name)}\n`);

  // No viewer claims it, but it is text.
  await page.getByRole("treeitem", { name: "Makefile" }).click();
  await page.getByText("echo hello").waitFor();
  // The change comes from outside, and the new text is shown after the button is pressed.
  await writeFile(path.join(application.vault, "Makefile"), "all:\n\techo goodbye\n");
  await page.getByRole("button", { name: "Show changes" }).click();
  await page.getByText("echo goodbye").waitFor();
  expect(await page.getByRole("treeitem").allInnerTexts()).toEqual([name, "Makefile"]);
});

it("runs an HTML file alone, and with its folder's files once that is trusted", async () => {
  // The inline script sets the text and the file beside it adds to it, so the words on the page
  // tell which of them ran.
  const { page } = await Application.visit({
    "site/index.html": `<p id="a"></p><script>a.textContent = "alone"</script><script src="more.js"></script>`,
    "site/more.js": `a.textContent += " and together"`,
  });
  await page.getByRole("treeitem", { name: "site" }).click();
  await page.getByRole("treeitem", { name: "index.html" }).click();
  const shown = page.frameLocator("iframe").locator("#a");
  // Exact, because "alone and together" also contains "alone".
  await shown.getByText("alone", { exact: true }).waitFor();
  await page.getByRole("button", { name: "Trust this folder…" }).click();
  await page.getByRole("button", { name: "Trust folder", exact: true }).click();
  await shown.getByText("alone and together").waitFor();
});
