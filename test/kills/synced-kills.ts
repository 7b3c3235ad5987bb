import path from "node:path";
import { createRandom } from "../../dev/sample-vault/sample-vault";
import { ServerProcess } from "../../server/test-process";
import { isSynced } from "../../ui/records/sync/path-kinds";
import { repository } from "../driven-application";
import { PATIENCE_MS } from "../patience";
import { createSyncedVault, joinSyncedVault } from "../synced-vault";
import { Hands, sleep } from "./hands";
import { excuseYoung, firstText, judge, type Memory } from "./judge";
import { KillableApplication } from "./killable-application";
import { readVaultAtOnce } from "./read-vault";
import { TEXTS } from "./vault";

/** What the last kill left is what the next one finds. */
const KILLS_PER_VAULT = 10;
/** All that several starts have left to do takes its time. */
const SETTLE_MS = 2 * PATIENCE_MS;

interface Computer {
  readonly name: string;
  readonly application: KillableApplication;
  readonly hands: Hands;
}

/** Two people write in one vault, each at a computer, and now and then one of these or their server is killed. */
export async function killSynced(kills: number, firstSeed: number): Promise<number> {
  let problems = 0;
  for (let done = 0, seed = firstSeed; done < kills; done += KILLS_PER_VAULT, seed += 1) {
    const found = await tryVault(seed, Math.min(KILLS_PER_VAULT, kills - done));
    if (found.length > 1) problems += 1;
    console.log(`vault ${seed}: ${found.join("\n  ")}`);
  }
  console.log(`${kills} kills of two computers and their server, ${problems} vaults that lost something`);
  return problems > 0 ? 1 : 0;
}

async function tryVault(seed: number, kills: number): Promise<string[]> {
  const random = createRandom(seed);
  const server = await ServerProcess.start();
  const computers: Computer[] = [];
  const log: string[] = [];
  try {
    const files = Object.fromEntries(TEXTS.map((id) => [`${id}.md`, firstText(id)]));
    for (const [index, name] of ["laptop", "desk"].entries()) {
      const env = { QUIMBEL_ACCOUNT_SERVER: server.address };
      const application = await KillableApplication.prepare(index === 0 ? files : {}, env);
      // Each numbers its own words.
      const memory: Memory = { noteIds: TEXTS, words: new Map(), settings: new Map(), count: index * 1_000_000 };
      computers.push({ name, application, hands: new Hands(application, memory, random) });
      await application.open();
      await application.page.getByText("No note selected").waitFor();
      await (index === 0 ? createSyncedVault : joinSyncedVault)(application.page);
    }
    for (let kill = 1; kill <= kills; kill += 1) {
      const victim = [...computers, null][Math.floor(random() * 3)]!;
      const writing = computers.map((computer) => write(computer));
      await sleep(random() * 6000);
      if (victim) {
        const { application, hands, name } = victim;
        const killedAt = await application.die({ withBrowser: random() < 0.5 });
        excuseYoung(hands.memory, killedAt);
        log.push(`killed the ${name}`);
      } else {
        await server.end("SIGKILL");
        log.push("killed the server");
      }
      await Promise.all(writing);
      await sleep(random() * 3000);
      if (victim) await reopen(victim.application);
      else await server.restart();
    }
    const problems = await settled(computers);
    if (problems.length > 0)
      return [`${kills} kills`, ...problems, ...log, ...computers.flatMap(({ hands }) => hands.log)];
    const count = computers.reduce((sum, { hands }) => sum + hands.memory.words.size, 0);
    return [`all ${count} words are on both computers`];
  } finally {
    await Promise.all(computers.map(({ application }) => application.remove()));
    await server.remove();
  }
}

async function reopen(application: KillableApplication): Promise<void> {
  await application.open();
  await application.page.getByRole("complementary", { name: "Files" }).getByRole("treeitem").first().waitFor();
}

/**
 * Types into one note after the other, until that is enough or the computer has died. Each writes in a line of their
 * own: in the same one, both versions would have to stay.
 */
async function write({ name, hands, application }: Computer): Promise<void> {
  try {
    for (let notes = 0; notes < 2; notes += 1) {
      const note = hands.pick(TEXTS);
      await hands.open(note);
      if (name === "desk") {
        await hands.keys.press("Control+Home");
        await hands.keys.press("End");
        await hands.keys.type(" ");
      }
      await hands.typeWords(note, 2 + hands.below(12));
    }
  } catch (error) {
    // Whoever acts hears of the end a little later.
    await sleep(200);
    if (!application.isAlive) return;
    await application.screenshot(path.join(repository, "test-results/kills-sync.png"));
    throw error;
  }
}

/** What is wrong once both computers have had the time to come to the same files. */
async function settled(computers: readonly Computer[]): Promise<string[]> {
  for (const latest = Date.now() + SETTLE_MS; ; ) {
    const vaults = computers.map(({ application }) => readVaultAtOnce(application.vault));
    const problems = [
      ...differences(vaults[0]!, vaults[1]!),
      ...computers.flatMap(({ hands }) => judge(vaults[0]!, hands.memory, Number.MAX_SAFE_INTEGER)),
    ];
    if (problems.length === 0) return [];
    if (Date.now() > latest) return [...(await Promise.all(computers.map(stateOf))), ...problems];
    await sleep(500);
  }
}

/** What the frame of its window says of sync. */
async function stateOf({ name, application }: Computer): Promise<string> {
  return `${name}: ${await application.page.locator(".sync-chip").getAttribute("aria-label")}`;
}

function differences(ours: ReadonlyMap<string, string>, theirs: ReadonlyMap<string, string>): string[] {
  const paths = new Set([...ours.keys(), ...theirs.keys()]);
  return [...paths]
    .filter((path) => isSynced(path) && ours.get(path) !== theirs.get(path))
    .map((path) => `not the same: ${path}: ${JSON.stringify(ours.get(path))} and ${JSON.stringify(theirs.get(path))}`);
}
