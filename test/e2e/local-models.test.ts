import { createHash } from "node:crypto";
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { startStandIn } from "../../dev/ai-provider/server";
import { CATALOGUE_MANIFEST } from "../../shared/ai/local/catalogue-manifest";
import { Application } from "./application";

const [{ id, label, files }] = CATALOGUE_MANIFEST.models as [(typeof CATALOGUE_MANIFEST.models)[0]];
const { name, sources } = files[0]!;

async function openAiSettings({ page }: Application): Promise<void> {
  await page.getByRole("button", { name: "Settings" }).first().click();
  await page.getByRole("tab", { name: "AI", exact: true }).click();
  await page.getByText("API keys", { exact: true }).first().waitFor();
}

it("downloads a model across a restart, and deletes it again", async () => {
  const body = Buffer.alloc(4_000_000, "weights ");
  const sha256 = createHash("sha256").update(body).digest("hex");
  const page = { type: "application/octet-stream", body, bytesPerSecond: 2_000_000 };
  const web = await startStandIn({ pages: { [sources[0]!.url]: page } });
  onTestFinished(() => web.close());
  const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-trial-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const trial = path.join(folder, "trial.json");
  await writeFile(trial, JSON.stringify({ [id]: { sizeBytes: body.length, sha256 } }));

  const app = await Application.start({
    files: { "Garden.md": "Tulips\n" },
    env: { QUIMBEL_STAND_IN: web.origin, QUIMBEL_TRIAL_MODELS: trial },
  });
  await app.page.getByRole("button", { name: "Get started" }).click();
  await app.page.getByRole("button", { name: "Pick a vault folder" }).click();
  await app.page.getByRole("treeitem").first().waitFor();
  await openAiSettings(app);
  await app.page.getByRole("switch", { name: "Use an on-device model" }).click();
  await app.page.getByRole("button", { name: "Download", exact: true }).click();
  await app.page.getByText(/^Downloading [1-9]/).waitFor();

  await app.kill();
  await app.open();
  await openAiSettings(app);
  await app.page.getByText(/^Paused at [1-9]/).waitFor();
  await app.page.getByRole("button", { name: `Resume ${label}` }).click();
  await app.page.getByRole("button", { name: `Verify ${label}` }).click();
  await app.page.getByText(`${label} is complete and unchanged.`).waitFor();
  const place = path.join(app.userData, "local-models", id);
  expect((await readFile(path.join(place, name))).equals(body)).toBe(true);
  const asked = web.requests.filter(({ url }) => url.includes(name)).map(({ headers }) => headers.range);
  expect(asked).toEqual([undefined, expect.stringMatching(/^bytes=[1-9]\d*-$/)]);

  await app.page.getByRole("button", { name: `Delete ${label}` }).click();
  await app.page.getByRole("button", { name: "Delete model" }).click();
  await app.page.getByRole("button", { name: `Download ${label}` }).waitFor();
  expect(await readdir(place)).toEqual([]);
});
