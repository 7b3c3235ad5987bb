/*
 * Has the application download a model from a local web server, and then either breaks the
 * download off and resumes it, or talks to the finished model. startDownload prepares the model's
 * file, the server and the settings up to the press of Download. The server notes the requests it
 * gets, and both tests use that record: one to see how the download was resumed, the other to see
 * that a conversation stayed on the device.
 */
import { createHash } from "node:crypto";
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { startStandIn } from "../../dev/ai-provider/server";
import { writeTestModel } from "../../host/local-model/test-model";
import { CATALOGUE_MANIFEST } from "../../shared/ai/local/catalogue-manifest";
import { pickVault } from "../driven-application";
import { Application } from "./application";

/**
 * The cast tells the compiler that there is a first model, so its members can be taken without a
 * check. Only that model's first file is used below.
 */
const [{ id, label, files }] = CATALOGUE_MANIFEST.models as [(typeof CATALOGUE_MANIFEST.models)[0]];
const { name, sources } = files[0]!;

async function openAiSettings({ page }: Application): Promise<void> {
  await page.getByRole("button", { name: "Settings", exact: true }).click();
  await page.getByRole("tab", { name: "AI", exact: true }).click();
  await page.getByText("API keys", { exact: true }).first().waitFor();
}

/** Opens the application where one model can be had, and has it download it. */
async function startDownload(makeModel: (file: string) => Promise<void> | void, bytesPerSecond: number) {
  const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-trial-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  await makeModel(path.join(folder, name));
  const body = await readFile(path.join(folder, name));
  // Size and checksum are taken from the file just made and filed under the model's id, so the
  // expected values belong to the bytes the server hands out.
  const sha256 = createHash("sha256").update(body).digest("hex");
  // The server and the caller share this object. The restart test changes its bytesPerSecond later
  // to speed up what is left of the download.
  const download = { type: "application/octet-stream", body, bytesPerSecond };
  const web = await startStandIn({ pages: { [sources[0]!.url]: download } });
  onTestFinished(() => web.close());
  const trial = path.join(folder, "trial.json");
  await writeFile(trial, JSON.stringify({ [id]: { sizeBytes: body.length, sha256 } }));

  const app = await Application.start({
    files: { "Garden.md": "Tulips\n" },
    env: { QUIMBEL_STAND_IN: web.origin, QUIMBEL_TRIAL_MODELS: trial, QUIMBEL_TRIAL_THREADS: "1" },
  });
  await pickVault(app.page);
  await app.page.getByRole("treeitem").first().waitFor();
  await openAiSettings(app);
  await app.page.getByRole("switch", { name: "Use an on-device model" }).click();
  await app.page.getByRole("button", { name: "Download", exact: true }).click();
  return { app, web, download };
}

it("downloads a model across a restart, and deletes it again", async () => {
  // So slowly that nobody sees the end of it.
  const { app, web, download } = await startDownload(
    (file) => writeFile(file, Buffer.alloc(4_000_000, "weights ")),
    100_000,
  );
  // At 100,000 bytes a second the 4,000,000 bytes take about 40 seconds. A figure that begins with
  // 1 to 9 shows that something has arrived, so there is a part to resume.
  await app.page.getByText(/^Downloading [1-9]/).waitFor();

  await app.kill();
  await app.open();
  await openAiSettings(app);
  await app.page.getByText(/^Paused at [1-9]/).waitFor();
  // At the new speed even the whole file would take less than half a second.
  download.bytesPerSecond = 10_000_000;
  await app.page.getByRole("button", { name: `Resume ${label}` }).click();
  await app.page.getByRole("button", { name: `Verify ${label}` }).click();
  await app.page.getByText(`${label} is complete and unchanged.`).waitFor();
  const place = path.join(app.userData, "local-models", id);
  expect((await readFile(path.join(place, name))).equals(download.body)).toBe(true);
  const asked = web.requests.filter(({ url }) => url.includes(name)).map(({ headers }) => headers.range);
  // Exactly two requests may have been made for the file. The first asks for all of it and has no
  // range; the second must start past byte zero, as in "bytes=300000-". A download begun again
  // from the start would fail here.
  expect(asked).toEqual([undefined, expect.stringMatching(/^bytes=[1-9]\d*-$/)]);

  await app.page.getByRole("button", { name: `Delete ${label}` }).click();
  await app.page.getByRole("button", { name: "Delete model" }).click();
  await app.page.getByRole("button", { name: `Download ${label}` }).waitFor();
  // The model's folder may stay, but nothing may be left in it, no partial file either.
  expect(await readdir(place)).toEqual([]);
});

it("answers with a model on the device, and sends nothing anywhere until another is chosen", async () => {
  const { app, web } = await startDownload(writeTestModel, 10_000_000);
  const { page } = app;
  // With a key filled in, a model elsewhere can be chosen at the end of the test.
  await page.getByLabel("Anthropic", { exact: true }).fill("any");
  await page.getByRole("button", { name: `Verify ${label}` }).waitFor();
  // The Verify button above shows that the download is over, so its requests are already in this
  // count. From here on, one request more means that something was sent.
  const sent = web.requests.length;
  await page.getByRole("treeitem", { name: "Garden" }).click();
  await page.locator(".cm-line", { hasText: "Tulips" }).waitFor();
  await page.keyboard.press("Control+Shift+L");
  await page.getByRole("combobox", { name: "Model" }).selectOption({ label: `${label} (on-device)` });
  await page.getByRole("textbox", { name: "Message" }).fill("Is there tea in the garden?");
  await page.keyboard.press("Enter");
  // That is all this model ever says.
  await page
    .getByRole("log")
    .getByText(/(\w+ ){20}/)
    .waitFor();
  expect(web.requests).toHaveLength(sent);

  // A long answer is kept while it is written.
  await expect.poll(() => app.readDeviceTexts()).toMatch(/assistant[^}]*(\w+ ){20}/);
  await app.restart();
  const again = app.page;
  // The restart brought a new page, so the locators are made anew from it. The name chosen is read
  // from the list itself and is undefined when nothing is selected.
  const model = again.getByRole("combobox", { name: "Model" });
  const chosen = () => model.evaluate((select: HTMLSelectElement) => select.selectedOptions[0]?.text);
  await expect.poll(chosen).toBe(`${label} (on-device)`);
  // What had been said by then is still there.
  await again
    .getByRole("log")
    .getByText(/(\w+ ){20}/)
    .waitFor();
  await openAiSettings(app);
  await again.getByRole("button", { name: `Delete ${label}` }).click();
  await again.getByRole("button", { name: "Delete model" }).click();
  await again.getByRole("tab", { name: "Garden" }).click();
  await again.keyboard.press("Control+Shift+L");
  // The model that was chosen is gone, and no other may take its place unasked: the next message
  // must go nowhere.
  await expect.poll(chosen).toBe("No model");
  await again.getByRole("textbox", { name: "Message" }).fill("And coffee?");
  await again.keyboard.press("Enter");
  await again.getByText("Nothing was sent").waitFor();
  expect(web.requests).toHaveLength(sent);

  await model.selectOption({ label: "Claude Haiku 4.5" });
  // The box isn't filled again; the message that wasn't sent is still in it. The request must
  // carry the earlier question too, since the conversation goes along with the new message.
  await again.getByRole("textbox", { name: "Message" }).press("Enter");
  await expect.poll(() => web.requests.at(-1)?.body).toContain("Is there tea in the garden?");
});
