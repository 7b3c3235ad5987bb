/*
 * Builds plug-ins from the templates and examples of the finished kit, puts them into a vault and
 * uses them in the running application. The helpers set up a temporary folder in which projects
 * find the kit's packages, and make projects in three ways: by the kit's command, by an npm
 * install and by a plain copy. The test copies what was built into the vault before that is
 * opened, turns each plug-in on and sees its panel, and then works with some of them. A local
 * server answers for Jira and notes each request, which is checked at the end.
 */
import { execFile } from "node:child_process";
import { cp, mkdir, mkdtemp, readdir, readFile, rename, rm, symlink } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import { expect, it, onTestFinished } from "vitest";
import { startTestServer } from "../../host/plugin-network/test-server";
import { runWithConcurrency } from "../../shared/run-with-concurrency";
import { pickVault, repository } from "../driven-application";
import { Application } from "./application";
import { leadTo } from "./plugin-packages";

/**
 * Rejects when a command ends with an error, so a failed build stops the step that waits for it.
 */
const run = promisify(execFile);
/**
 * Nothing here builds the kit, so it has to be in this folder before the test starts.
 */
const KIT = path.join(repository, "build/plugin-kit/quimbel-plugin-kit-1.0.0");

/** A folder whose projects find the kit's packages above them. */
async function installPackages(folder: string): Promise<void> {
  const modules = path.join(folder, "node_modules");
  await mkdir(path.join(modules, "@quimbel"), { recursive: true });
  for (const archive of await readdir(path.join(KIT, "packages"))) {
    // "quimbel-plugin-cli-1.0.0.tgz" gives "plugin-cli". A file with another kind of name gives
    // undefined and is passed over.
    const [, name] = /^quimbel-(.*)-[\d.]+\.tgz$/.exec(archive) ?? [];
    if (name === undefined) continue;
    // An npm archive unpacks into a folder called package. It is moved away before the next one
    // comes, so the archives can't be unpacked side by side.
    await run("tar", ["-xzf", path.join(KIT, "packages", archive), "-C", folder]);
    await rename(path.join(folder, "package"), path.join(modules, "@quimbel", name));
  }
  // These are linked from the repository instead of being fetched. The kind "junction" matters on
  // Windows only, where it needs no special rights.
  for (const name of ["react", "react-dom", "scheduler"]) {
    await symlink(path.join(repository, "node_modules", name), path.join(modules, name), "junction");
  }
}

/**
 * Points npm at this machine in place of the public registry, so a step that needs a download from
 * there fails.
 */
const WITHOUT_REGISTRY = { ...process.env, npm_config_registry: "http://127.0.0.1:9" };

/** A project from the kit's command, as an author's first one. It asks no registry. */
async function startProject(folder: string): Promise<void> {
  // The same template is left out of the plain copies below, as it is covered here.
  const options = ["--name", "my-plugin", "--template", "vanilla", folder];
  await run(process.execPath, [path.join(KIT, "bootstrap.mjs"), ...options], { env: WITHOUT_REGISTRY });
  for (const script of ["build", "check"]) await run("npm", ["run", script], { cwd: folder, env: WITHOUT_REGISTRY });
}

/**
 * Needs no install: Node looks for packages in the folders above a project, where installPackages
 * has put them.
 */
async function buildProject(folder: string, from: string, cli: string): Promise<void> {
  await cp(from, folder, { recursive: true });
  await run(process.execPath, [cli, "build", "check", "test"], { cwd: folder });
}

/** An example that somebody has copied, and goes on with as their own. */
async function installExample(folder: string): Promise<void> {
  await cp(path.join(KIT, "examples/note-action"), folder, { recursive: true });
  // Can only succeed if all that the example asks for is to be had without a registry.
  await run("npm", ["install", "--no-audit", "--no-fund"], { cwd: folder, env: WITHOUT_REGISTRY });
  await run("npm", ["run", "build"], { cwd: folder, env: WITHOUT_REGISTRY });
}

/** With what the panel of a project begins. */
function headingOf(name: string, runtime: string): string {
  // This name is asked for before the runtime, so it wins in any case. Otherwise a live plug-in
  // shows its bare name, and the others their name with "panel" behind it, save for the CSV
  // import.
  if (name === "Quimbel Example Jira Sync") return "Jira property sync";
  if (runtime === "live-sandboxed") return name;
  return name === "Quimbel Example CSV Import" ? "CSV property import" : `${name} panel`;
}

/** Fifteen plug-ins take a small machine longer than any other test. */
const PATIENCE_FOR_ALL_MS = 300_000;

it("makes plug-ins that run, of each template and example of the kit", { timeout: PATIENCE_FOR_ALL_MS }, async () => {
  // The server reads this variable at each request, so a change to it later on changes the next
  // answer.
  let issues = await readFile(path.join(KIT, "examples/jira-sync/test/fixtures/jira-issues.json"), "utf8");
  const asked: unknown[] = [];
  const jira = await startTestServer(({ url, headers }, response) => {
    asked.push([url, headers.authorization]);
    response.writeHead(200, { "Content-Type": "application/json" }).end(issues);
  });
  const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-kit-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  // Must be done before any project is built, as the command line tool lies among these packages.
  await installPackages(folder);
  const cli = path.join(folder, "node_modules/@quimbel/plugin-cli/dist/cli.js");
  const kinds = await Promise.all(
    ["templates", "examples"].map(async (kind) =>
      (await readdir(path.join(KIT, kind))).map((name) => path.join(KIT, kind, name)),
    ),
  );
  // The first project comes of the template "vanilla".
  const others = kinds.flat().filter((from) => !["vanilla", "note-action"].includes(path.basename(from)));
  // The application starts while the projects are being built. The gap in the list skips the
  // result of the two npm projects, whose failure would reject the whole. Of the others at most
  // three are built at a time.
  const [application, , built] = await Promise.all([
    Application.start({
      env: { NODE_OPTIONS: leadTo(jira.port) },
      files: {
        "Ada.md": "---\nid: ada\ntitle: Ada\nExternalId: A\nJiraNumber: DEMO-1\n---\nA note.\n",
        "People.csv": "id,name\nA,Ada Lovelace\n",
      },
    }),
    Promise.all([startProject(path.join(folder, "my-plugin")), installExample(path.join(folder, "note-action"))]),
    runWithConcurrency(others, 3, (from) => buildProject(path.join(folder, path.basename(from)), from, cli)),
  ]);
  // Comparing the failures with an empty list, instead of counting them, puts their reasons into
  // the message.
  expect(built.filter(({ status }) => status === "rejected")).toEqual([]);

  const plugins: { readonly name: string; readonly runtime: string }[] = [];
  // Everything in the folder but node_modules is a project by now.
  for (const project of await readdir(folder)) {
    if (project === "node_modules") continue;
    const { id, name, runtime } = JSON.parse(await readFile(path.join(folder, project, "manifest.json"), "utf8"));
    // Only the built part is copied, into a folder named by the id in the manifest. This comes
    // before the vault is picked, so the plug-ins are there when it opens.
    await cp(path.join(folder, project, "dist"), path.join(application.vault, ".quimbel/plugins", id), {
      recursive: true,
    });
    plugins.push({ name, runtime });
  }
  const { page } = application;
  // The sidebar has a button for each.
  await page.setViewportSize({ width: 1280, height: 1600 });
  await pickVault(page);
  await page.getByText("No note selected").waitFor();
  // Matches the whole label, as "Allow" is also a part of "Allow connection".
  const button = (label: string) => page.getByRole("button", { name: label, exact: true });
  const openTab = async () => {
    await page.locator('[data-nav="settings"]').click();
    await page.getByRole("tab", { name: "Plugins" }).click();
  };
  const fill = async (id: string, settings: Readonly<Record<string, string>>) => {
    await openTab();
    await page.locator(`[data-open="${id}"]`).click();
    for (const [label, value] of Object.entries(settings)) {
      await page.getByRole("textbox", { name: label, exact: true }).fill(value);
      // Moves the focus out of the field, so that the last one is left as well.
      await page.keyboard.press("Tab");
    }
  };
  await openTab();
  await page.getByRole("switch", { name: "Allow Assistant-made plugins on this device" }).click();
  await button("Allow").click();
  for (const { name, runtime } of plugins) {
    if (runtime === "live-sandboxed") {
      // It may come from another device, and so asks by itself.
      await button(`${name}: Needs your OK to run. Open details`).click();
      await button("Review and turn on").click();
      await button("Turn on").click();
      await page.getByText(`${name} is on.`).waitFor();
      // Goes back to the list, where the next plug-in is turned on. The way by the switch doesn't
      // leave it.
      await button("Plugins").click();
      continue;
    }
    await page.getByRole("switch", { name: `Turn on ${name}`, exact: true }).click();
    await button("Approve and enable").click();
    await page.getByText(`${name} is on.`).waitFor();
  }
  const view = page.locator(".plugin-view:visible");
  // A plug-in of the kind "sandboxed-page" draws its panel in a frame within a frame; the others
  // draw theirs in the view itself.
  const inPage = view.locator("iframe").contentFrame().locator("iframe").contentFrame();
  for (const { name, runtime } of plugins) {
    await button(name).click();
    const place = runtime === "sandboxed-page" ? inPage : view;
    // The heading comes from the plug-in's own panel, so it shows that its code has run.
    await place.getByRole("heading", { name: headingOf(name, runtime) }).waitFor();
  }

  await button("Quimbel Example Host Search View").click();
  await view.getByRole("row", { name: /Ada/ }).waitFor();
  for (const name of ["Quimbel Example Note Editor", "Quimbel Kit React"]) {
    await page.keyboard.press("Control+k");
    await page.keyboard.type(`Show a note in ${name}`);
    await page.getByRole("option", { name: `Show a note in ${name}` }).click();
    await page.getByRole("dialog").getByText("Ada").click();
    // The panel from the React template shows fixed words where the example shows the text of the
    // note.
    await view.getByText(name.endsWith("React") ? "Synthetic preview." : "A note.").waitFor();
  }
  await page.getByRole("treeitem", { name: "Ada" }).click();
  await button("More").first().click();
  await page.getByRole("menuitem", { name: "Count the words" }).click();
  // "A note." has two words, so the front matter isn't counted.
  await page.getByText("2 words").waitFor();
  await page.keyboard.press("Escape");
  const text = page.locator(".cm-content:visible");
  // The browser gives a computed colour in this form, however the style was written.
  await expect.poll(() => text.evaluate((each) => getComputedStyle(each).caretColor)).toBe("rgb(124, 92, 255)");

  await button("Quimbel Example CSV Import").click();
  // Pressed before anything is set, to see that the plug-in asks for its file.
  await inPage.getByRole("button", { name: "Preview import" }).click();
  await inPage.getByText("Choose a CSV file in the settings of this plug-in.").waitFor();
  // The row with id A meets the note whose ExternalId is A, and its name column goes into the
  // property "Full name".
  await fill("quimbel-example-csv-import", {
    "Column that tells which note is meant": "id",
    "Property that holds the same": "ExternalId",
    "Columns and their properties": "name=Full name",
  });
  await button("Choose").click();
  await page.getByRole("dialog").getByText("People.csv").click();
  await button("Quimbel Example CSV Import").click();
  await inPage.getByRole("button", { name: "Preview import" }).click();
  // This button belongs to the application's page and not to the frame of the plug-in, which can't
  // press it for itself.
  await button("Apply updates").click();
  await inPage.getByText("1 note was changed.").waitFor();
  expect(await application.read("Ada.md")).toContain("Full name: Ada Lovelace");

  await fill("quimbel-example-jira-sync", {
    "Address of your site": "https://api.example.com",
    "E-mail address of your account": "ada@example.com",
    "API token": "sesame",
  });
  await button("Add").click();
  await button("Allow connection").click();
  // Looked for within the dialog, as the button that opened it has the same label.
  await page.getByRole("dialog").getByRole("button", { name: "Allow connection" }).click();
  await button("Quimbel Example Jira Sync").click();
  // Each step is waited for before the next is pressed, since each works on what the one before
  // has brought.
  await button("1. Load Jira notes").click();
  await view.getByText("1 of 1 notes are loaded.").waitFor();
  await button("2. Load Jira issues").click();
  await view.getByText("1 of 1 issues are loaded.").waitFor();
  await button("3. Prepare preview").click();
  await view.getByText("1 note would change: Ada (Done).").waitFor();
  await button("4. Confirm preview").click();
  // The application asks for its own consent when the preview is confirmed, before anything is
  // written to the note.
  await button("Apply updates").click();
  await view.getByText("The preview is confirmed.").waitFor();
  await button("5. Apply confirmed preview").click();
  await view.getByText("1 note was changed.").waitFor();
  expect(await application.read("Ada.md")).toContain("JiraAssignee: Ada Lovelace");

  // Replaces the first "Done" only. The server gives the new text from the next request on.
  issues = issues.replace("Done", "Closed");
  await page.keyboard.press("Control+k");
  await page.keyboard.type("Refresh notes from Jira");
  await page.getByRole("option", { name: "Refresh notes from Jira" }).click();
  await button("Apply updates").click();
  await page.getByText("1 of 1 notes follow their issues again.").waitFor();
  expect(await application.read("Ada.md")).toContain("JiraStatus: Closed");
  // Basic sign-in is the address and the token, joined by a colon and written in base64.
  const request = [expect.stringContaining("DEMO-1"), `Basic ${btoa("ada@example.com:sesame")}`];
  // Two requests in all: one for loading the issues and one for the refresh. Preparing, confirming
  // and applying the preview ask the server nothing.
  expect(asked).toEqual([request, request]);
});
