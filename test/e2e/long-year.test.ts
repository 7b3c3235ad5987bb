/*
 * Runs three applications against one sync server: a laptop and a desk that share a vault, and a
 * friend who gets one folder of it. What is written in one place is awaited in the files of
 * another, and later steps build on the accounts, shares, plug-ins and imports of earlier ones.
 * Then the laptop is killed, the desk writes on without it, and the reopened laptop has to catch
 * up. With sample notes, the laptop's window is recorded as well, and `expectLastingEase` judges
 * the result.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { startCalendarStandIn } from "../../dev/calendar-provider/server";
import { writeSampleVault } from "../../dev/sample-vault/sample-vault";
import { dayKeyOf } from "../../shared/day-keys";
import { liveManifest } from "../../ui/records/plugin-api/test-manifest";
import { openTestVault } from "../../ui/vault/data-layer/test-vault";
import { pickVault } from "../driven-application";
import { PATIENCE_MS } from "../patience";
import { createAccount, createSyncedVault, joinSyncedVault } from "../synced-vault";
import { Application } from "./application";
import { expectLastingEase, LongTasks } from "./long-tasks";
import { counterPackage, installedPackage } from "./plugin-packages";
import { acceptSharedFolder, setUpSharing, shareFolder } from "./sharing";
import { Server } from "./sync-server";

/** `npm run long-day` does it in a vault that already holds this many notes. */
const SAMPLE_NOTES = Number(process.env["QUIMBEL_SAMPLE_NOTES"] ?? 0);
/**
 * Ten minutes for a single wait with sample notes. The whole test then gets an hour, otherwise
 * eight minutes.
 */
const PATIENCE = { timeout: SAMPLE_NOTES ? 600_000 : PATIENCE_MS };
const timeout = SAMPLE_NOTES ? 3_600_000 : 480_000;

/**
 * Counts whole days since 1970 in UTC, whatever the machine's time zone: 1,700,000,000,000 ms
 * divided by 86,400,000 is 19,675.9, so day 19,675.
 */
const today = dayKeyOf(Math.floor(Date.now() / 86_400_000));

/**
 * One view, and one navigation item that leads to it. `openTool` later looks for the item by this
 * title.
 */
const open = (id: string, title: string) => ({
  views: [{ id: "panel", title }],
  navigationItems: [{ id, title, view: "panel" }],
});

/** A plug-in of each kind: code of its own, a page in a cage, a small tool as the assistant makes them. */
async function plugins(): Promise<Record<string, string>> {
  const page = installedPackage(
    "leaflet",
    { "index.html": "<!doctype html><title>Leaflet</title><h1>Bring a scarf</h1>" },
    { runtime: "sandboxed-page", contributes: open("open", "Leaflet") },
  );
  // A vault just for making this plug-in: the data layer writes the file itself, and its text is
  // then copied into the laptop's vault. That way the file has the form the application gives it.
  const { data, text } = await openTestVault({}, { personalVaultIdentity: "vault" });
  const javascript = `export default ({ lifecycle, forLifecycle }) => {
    lifecycle.onMount(({ instanceId }) =>
      forLifecycle(instanceId).ui.setView({ version: 1, root: { id: "a", type: "text", text: "Three beds" } }));
  };`;
  const manifest = liveManifest({ id: "beds", name: "Beds", contributes: open("open", "Beds") });
  await data.createLivePlugin({ pluginId: "beds", content: { manifest, javascript, css: "" } });
  const file = ".quimbel/plugins/beds/plugin.live.json";
  // The keys are paths in the vault, so the three plug-ins can be spread into `files` together.
  return { ...counterPackage("Pressed"), ...page, [file]: (await text(file))! };
}

it("keeps a vault on two computers, with a friend's folder, plug-ins, lists and dates from elsewhere", {
  timeout,
}, async () => {
  // Comes first, because both the server and the applications are told its address when they
  // start.
  const standIn = await startCalendarStandIn();
  onTestFinished(() => standIn.close());
  const choir = standIn.google.addCalendar("choir", { name: "Choir" });
  // Today's date puts the rehearsal where the calendar shows it without any leafing through.
  choir.add({ title: "Rehearsal", start: `${today}T18:00`, end: `${today}T19:00` });
  const server = await Server.start({
    QUIMBEL_STAND_IN: standIn.origin,
    QUIMBEL_SERVER_GOOGLE_CLIENT_ID: "a",
    QUIMBEL_SERVER_GOOGLE_CLIENT_SECRET: "b",
  });
  const env = { QUIMBEL_ACCOUNT_SERVER: server.address, QUIMBEL_STAND_IN: standIn.origin };
  // The tree draws what is in view alone, and the shared folder comes first of thousands.
  const files = {
    "Plan.md": "---\nid: plan\ntitle: Plan\n---\nFirst line\n",
    "Alps/Packing.md": "# Packing\n\nA hat\n",
    "Customers/Ada.md": "---\ntitle: Ada\ncustomer: A-1\n---\nHers\n",
    "Lists/customers.csv": "No,Stage\nA-1,won\n",
    ...(await plugins()),
  };
  // Only the laptop starts with these files. The desk and the friend begin without them, so
  // whatever they show of them later has travelled.
  const laptop = await Application.prepare({ files, env });
  if (SAMPLE_NOTES) await writeSampleVault(laptop.vault, { notes: SAMPLE_NOTES });
  // Other systems can't have these names, so that the vault would only be synced in part.
  const names = await readdir(laptop.vault, { recursive: true });
  // The names are paths relative to the vault, and the pattern leaves out the slash, so
  // "Alps/Packing.md" stays while "Why?.md" would go. It happens before the application opens and
  // could sync them.
  for (const name of names) if (/[<>:"|?*]/.test(name)) await rm(path.join(laptop.vault, name));
  const [desk, friend] = await Promise.all([Application.prepare({ env }), Application.prepare({ env })]);
  for (const computer of [laptop, desk, friend]) {
    await computer.open();
    // Covers the clicks and waits on this page, which therefore name no timeout. The polls don't
    // belong to a page and need `PATIENCE` themselves.
    computer.page.setDefaultTimeout(PATIENCE.timeout);
    await pickVault(computer.page);
    await computer.page.getByText("No note selected").waitFor();
  }

  const recording = SAMPLE_NOTES ? new LongTasks("test-results/long-year") : null;
  // Only the laptop's window is measured. What the desk and the friend do in a step counts as far
  // as it makes the laptop work.
  await recording?.start(laptop.page);
  // Saves what there is if the test breaks off. After the last regular `stop` it finds no page and
  // does nothing.
  onTestFinished(async () => void (await recording?.stop("unfinished").catch(() => {})));
  const step = async (name: string, act: () => Promise<void>) => {
    await recording?.begin(name);
    await act();
  };
  const window = () => laptop.page;
  const button = (name: string | RegExp) => window().getByRole("button", { name, exact: true });
  const visit = (page: string) => window().locator(`[data-nav="${page}"]`).click();
  const openSettings = async (tab: string) => {
    await visit("settings");
    await window().getByRole("tab", { name: tab }).click();
  };
  const openNote = async ({ page }: Application, name: string) => {
    await page.keyboard.press("Control+k");
    await page.keyboard.type(name);
    await page.getByRole("option", { name }).first().waitFor();
    await page.keyboard.press("Enter");
    await expect.poll(() => page.title(), PATIENCE).toBe(`${name} — Quimbel`);
    // Callers type right after this, and the keys would be lost if the editor didn't have the
    // focus yet.
    await page.locator(".cm-content:focus").waitFor();
  };
  const saved = (computer: Application, name: string) => expect.poll(() => computer.read(name), PATIENCE);

  await step("give the vault an account", () => createSyncedVault(window()));
  // While the desk joins, nobody uses the laptop, so long tasks in that time aren't held against
  // the step before.
  await recording?.rest();
  await server.verify("ada@example.org");
  await joinSyncedVault(desk.page);
  // The desk has to have received the vault before both start to write in it.
  await saved(desk, "Alps/Packing.md").toContain("A hat");
  await step("write at both", async () => {
    await openNote(desk, "Plan");
    await desk.page.keyboard.press("Control+End");
    await desk.page.keyboard.type("From the desk.");
    // Waits for the desk's words before the laptop adds its own at the other end of the note. The
    // last check of Plan.md needs both.
    await saved(laptop, "Plan.md").toContain("From the desk.");
    await openNote(laptop, "Plan");
    await window().keyboard.press("Control+Home");
    await window().keyboard.type("From the laptop. ");
    await saved(desk, "Plan.md").toContain("From the laptop. First line");
  });

  const shares = await mkdtemp(path.join(os.tmpdir(), "quimbel-shares-"));
  // Registered before anything is put there, so the folder also goes away when a later step fails.
  onTestFinished(() => rm(shares, { recursive: true, force: true }));
  await step("share a folder with a friend", async () => {
    await createAccount(friend.page, "bob@example.org");
    await server.verify("bob@example.org");
    await shareFolder(window(), "Alps", "bob@example.org");
    await setUpSharing(window(), friend.page);
    await window().getByRole("dialog").getByRole("button", { name: "Done" }).click();
    await acceptSharedFolder(friend, "ada@example.org shared Alps", shares);
    const copy = path.join(shares, "ada@example.org/Alps/Alps/Packing.md");
    // A file that hasn't arrived yet reads as empty text, and the poll goes on.
    await expect.poll(() => readFile(copy, "utf8").catch(() => ""), PATIENCE).toContain("A hat");
    // Written straight to the friend's disk, not typed in an editor. It has to reach the laptop
    // through the share and the desk as well, with the old text kept.
    await writeFile(copy, `${await readFile(copy, "utf8")}\nAn umbrella, says Bob.\n`);
    for (const computer of [laptop, desk]) await saved(computer, "Alps/Packing.md").toContain("An umbrella, says Bob.");
  });

  await step("approve a plug-in of each kind", async () => {
    await openSettings("Plugins");
    for (const name of ["counter", "leaflet"]) {
      await window()
        .getByRole("switch", { name: `Turn on ${name}` })
        .click();
      await button("Approve and enable").click();
      // The approving button has the same name for both plug-ins, so the first has to be finished
      // before the next begins.
      await window().getByText(`${name} is on.`).waitFor();
    }
    // Plug-ins made by the assistant need two consents: one for the device, then one for the
    // plug-in itself.
    await window().getByRole("switch", { name: "Allow Assistant-made plugins on this device" }).click();
    await button("Allow").click();
    await button(/^Beds: Needs your OK to run/).click();
    await button("Review and turn on").click();
    await window().getByRole("dialog").getByRole("button", { name: "Turn on", exact: true }).click();
    await window().getByText("Beds is on.").waitFor();
  });
  const openTool = async (name: string) => {
    // `isVisible` answers at once and doesn't wait, so an item that doesn't fit is looked for in
    // the menu without delay.
    if (await button(name).isVisible()) return button(name).click();
    // The window has no room for all of them.
    await button("More navigation").click();
    await window().getByRole("menuitem", { name, exact: true }).click();
  };
  const lookAtPlugins = async () => {
    await openTool("Counter");
    // Any number will do, because this runs again in every later round.
    await button(/^Pressed \d+$/).click();
    await openTool("Leaflet");
    // The plug-in's page sits in a frame within a frame, so both have to be entered before its
    // text can be found.
    const page = window().locator(".plugin-view iframe").contentFrame().locator("iframe").contentFrame();
    await page.getByText("Bring a scarf").waitFor();
    await openTool("Beds");
    await window().getByText("Three beds").waitFor();
  };
  await step("use them", lookAtPlugins);

  await step("import a list by a routine", async () => {
    await openSettings("Import routines");
    await button("New routine").click();
    await window().getByLabel("Routine name").fill("Customers");
    await window().getByLabel("A file in this vault").check();
    await window().getByLabel("Vault file").selectOption("Lists/customers.csv");
    await window().getByText("1 row", { exact: false }).waitFor();
    await button("Next").click();
    await window().getByPlaceholder("Sales/Prospects").fill("Customers");
    await window().keyboard.press("Tab");
    // The list's one row has the number A-1, and so has Ada's `customer` property. They match, so
    // the row's Stage, won, lands in her note.
    await window().getByLabel("Matching note property").selectOption("customer");
    await button("Next").click();
    await button("All").click();
    await button("Next").click();
    await button("Next").click();
    await button("Save routine").click();
    await button("Run it").click();
    await button("Preview changes").click();
    await button(/^Make /).click();
    await window().getByTestId("confirm-dialog-confirm").click();
    for (const computer of [laptop, desk]) await saved(computer, "Customers/Ada.md").toContain("Stage: won");
  });

  await step("see another calendar's dates", async () => {
    await openSettings("Calendar");
    // The wait starts before the click and is awaited after it. Begun later, it could miss a
    // window that had already opened.
    const signIn = window().waitForEvent("popup");
    await window().getByTestId("calendar-connect-google").click();
    await (await signIn).getByRole("link", { name: "Allow" }).click();
    await window().getByRole("checkbox", { name: "Import Choir" }).click();
    await visit("calendar");
    await window().getByText("Rehearsal").first().waitFor();
  });

  // Before `kill`, because the recording can only be fetched from a running browser.
  const work = (await recording?.stop("year")) ?? [];
  await laptop.kill();
  // The laptop is off now, so this line can reach it only after it opens again.
  await openNote(desk, "Packing");
  await desk.page.keyboard.press("Control+End");
  await desk.page.keyboard.type("And a map.");
  await saved(desk, "Alps/Packing.md").toContain("And a map.");
  await laptop.open();
  // The reopened application has a new page, which doesn't know the timeout set on the old one.
  window().setDefaultTimeout(PATIENCE.timeout);
  await recording?.start(window());

  const goEverywhere = async (act: typeof step) => {
    await act("use the plug-ins again", lookAtPlugins);
    await act("see the dates again", async () => {
      await visit("calendar");
      await window().getByText("Rehearsal").first().waitFor();
    });
    await act("read the friend's words again", async () => {
      await openNote(laptop, "Packing");
      await window().locator(".cm-content").getByText("An umbrella, says Bob.").waitFor();
      // The desk wrote this while the laptop was off, so seeing it here shows that the laptop has
      // caught up.
      await window().locator(".cm-content").getByText("And a map.").waitFor();
    });
    await act("look at who shares", () => openSettings("Sharing"));
  };
  await goEverywhere(step);
  // Without the `m` flag, `$` is the end of the file: both additions are there, in their places,
  // and nothing follows them, not even a second copy.
  await saved(laptop, "Plan.md").toMatch(/From the laptop\. First line\nFrom the desk\.$/);
  work.push(...((await recording?.stop("next-year")) ?? []));

  // The recording has ended by now, so the repeated rounds run the visits without marking them.
  if (SAMPLE_NOTES) await expectLastingEase(window(), work, () => goEverywhere((_name, act) => act()));
});
