/*
 * Measures how the window starts with three vaults: one with five plug-ins that are installed but
 * off, one with the same five turned on, and one with a very large plug-in. `approve` prepares
 * each vault by working the application's own settings once, then stops it and gives back its
 * folders. The measured starts come after that and use those folders again, so they meet plug-ins
 * that were approved earlier. Total times are compared for the hanging plug-ins, longest tasks for
 * the large one.
 */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { DrivenApplication } from "../driven-application";
import { installedPackage } from "../e2e/plugin-packages";
import type { Bench } from "./bench";
import { startInWindow } from "./vault/window-start";

const SLOW = 5;
const ROUNDS = 5;
const LARGE = 31 * 2 ** 20;
/**
 * Both scripts register this command and their packages declare it. Taking it from one object
 * keeps the two in step.
 */
const CONTRIBUTES = { commands: [{ id: "say", title: "Say" }] };

/** Ends at once when it is approved, and never at any later start. */
const NEVER = `
  export function activate(api) {
    api.commands.register(${JSON.stringify(CONTRIBUTES.commands[0])}, () => {});
    const isKnown = localStorage.getItem("bench:" + api.plugin.id);
    localStorage.setItem("bench:" + api.plugin.id, "known");
    return isKnown ? new Promise(() => {}) : undefined;
  }`;
/**
 * Registers its command and returns, so this plug-in's start has an end.
 */
const REGISTER = `
  export function activate(api) {
    api.commands.register(${JSON.stringify(CONTRIBUTES.commands[0])}, () => {});
  }`;

/** The start of the window with plug-ins that never end theirs, and with the largest that there can be. */
export default async function measure(bench: Bench): Promise<void> {
  const contributes = CONTRIBUTES;
  const slow = Array.from({ length: SLOW }, (_, at) =>
    installedPackage(`slow${at}`, { "main.js": NEVER }, { contributes }),
  );
  // The length is cut to a whole number, 2,167,057, so the fifteen files together are one byte
  // short of 31 MiB. Each begins with its own number, which keeps their contents different.
  const pictures = Array.from({ length: 15 }, (_, at) => [`${at}.png`, `${at}`.padEnd(LARGE / 15, "x")]);
  const files = { "main.js": REGISTER, ...Object.fromEntries(pictures) };
  const ids = slow.map((_, at) => `slow${at}`);
  // The same packages as in the next vault, but none is turned on. The two differ in what runs,
  // not in what lies on the disk.
  const without = await approve(bench, Object.assign({}, ...slow), []);
  // Turning them on here is their first activation, which leaves the mark in `localStorage` and
  // ends. The measured starts below find that mark and get a promise that never settles.
  const hanging = await approve(bench, Object.assign({}, ...slow), ids);
  const large = await approve(bench, installedPackage("large", files, { contributes }), ["large"]);

  const times: Record<"hanging" | "without", number[]> = { hanging: [], without: [] };
  // The two vaults take turns, so that a slow spell of the machine falls on both.
  for (let round = 0; round < ROUNDS; round += 1) {
    times.without.push((await startInWindow(without.vault, without.userData)).total);
    times.hanging.push((await startInWindow(hanging.vault, hanging.userData)).total);
  }
  const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;
  bench.row(`start with ${SLOW} plug-ins that never end theirs`, median(times.hanging), median(times.without));
  // Takes the longest task of each of five starts and gives the median of these, so one unlucky
  // start does not decide the row.
  const longest = async ({ vault, userData }: typeof large) => {
    const tasks: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1)
      tasks.push((await startInWindow(vault, userData, 5000)).longestTask);
    return median(tasks);
  };
  bench.row("longest task with a plug-in of 31 MiB, and none", await longest(large), await longest(without));
}

/** A vault with these packages, of which those named are turned on. */
async function approve(bench: Bench, files: Readonly<Record<string, string>>, ids: readonly string[]) {
  const folder = await bench.folder();
  const application = new DrivenApplication(folder);
  const { vault, userData } = application;
  for (const [name, text] of Object.entries({ "A.md": "A note", ...files })) {
    await mkdir(path.dirname(path.join(vault, name)), { recursive: true });
    await writeFile(path.join(vault, name), text);
  }
  await mkdir(userData, { recursive: true });
  await writeFile(path.join(userData, "vault-selection.json"), JSON.stringify({ version: 1, root: vault }));
  await application.open();
  const { page } = application;
  await page.locator('[data-nav="settings"]').click();
  await page.getByRole("tab", { name: "Plugins" }).click();
  for (const id of ids) {
    await page.getByRole("switch", { name: `Turn on ${id}` }).click();
    await page.getByRole("button", { name: "Approve and enable" }).click();
    // The application is stopped soon after this. Waiting for the message makes sure that the
    // plug-in was really turned on before that.
    await page.getByText(`${id} is on.`).waitFor();
  }
  await application.stop();
  return { vault, userData };
}
