/*
 * Follows one plug-in through network, secrets, notes, jobs and stored data, and checks that each
 * works once the person has agreed. A local server stands behind the address the plug-in asks for
 * and notes in `seen` which authorization came and when a response closed. The order matters: the
 * job waits for the connection and the choice of a device, the request goes out when the view is
 * created, and it has to be still running when the approval is withdrawn.
 */
import { expect, it } from "vitest";
import { startTestServer } from "../../host/plugin-network/test-server";
import { pickVault } from "../driven-application";
import { Application } from "./application";
import { installedPackage, leadTo } from "./plugin-packages";

/**
 * The key `token` is the name by which the code refers to the secret in its request, so both have
 * to change together.
 */
const CONTRIBUTES = {
  views: [{ id: "panel", title: "Shelf" }],
  navigationItems: [{ id: "open", title: "Shelf", view: "panel" }],
  jobs: [{ id: "look", title: "Look", triggers: [{ type: "startup" }], concurrency: "skip-if-running" }],
  settings: {
    sections: [
      {
        ...{ id: "general", title: "General" },
        fields: [{ key: "token", type: "secret", title: "Token", storage: "encrypted-secret" }],
      },
    ],
  },
};

/** Its view asks an address with a secret, and has a note to write in. */
const MAIN = `
  const { views: [view], jobs: [job] } = ${JSON.stringify(CONTRIBUTES)};
  export function activate(api) {
    api.jobs.register(job, async () => {
      await api.storage.synced.set("looked", true);
      await api.notes.updateProperties("a", { changes: { seen: true } });
    });
    api.views.register({ ...view, create(context, container) {
      api.components.noteEditor.mount(container, { noteId: "a" });
      const credential = { type: "bearer", secret: "token" };
      api.network.request({ connection: "api", path: "/", method: "GET", responseType: "text", credential, timeoutMs: 60000 });
    } });
  }`;

it("lets a plug-in reach an address with a secret, write a note and run a job only as far as the person allows", async () => {
  const seen: unknown[] = [];
  // The answer begins but is not ended here, so the exchange stays open until it is broken off.
  // That makes `ended` a sign that the withdrawal reached a running request.
  const { port } = await startTestServer((request, response) => {
    seen.push(request.headers.authorization);
    response.on("close", () => seen.push("ended"));
    response.writeHead(200).write("It begins");
  });
  const permissions = ["notes.read", "notes.write", "notes.properties.write", "network.request", "secrets.use"];
  const application = await Application.start({
    env: { NODE_OPTIONS: leadTo(port) },
    files: {
      "A.md": "---\nid: a\ntitle: Apple\n---\n",
      ...installedPackage(
        "shelf",
        { "main.js": MAIN },
        {
          contributes: CONTRIBUTES,
          permissions: [...permissions, "jobs.schedule", "ui.editor.embed"],
          network: [{ id: "api", origin: "https://api.example.com" }],
        },
      ),
    },
  });
  const { page } = application;
  const button = (label: string) => page.getByRole("button", { name: label, exact: true });
  const dialog = page.getByRole("dialog");
  await pickVault(page);
  await page.getByText("No note selected").waitFor();
  const openTab = async () => {
    await page.locator('[data-nav="settings"]').click();
    await page.getByRole("tab", { name: "Plugins" }).click();
  };
  await openTab();
  await page.getByRole("switch", { name: "Turn on shelf" }).click();
  await button("Approve and enable").click();
  await page.locator('[data-open="shelf"]').click();
  // The job is triggered at startup, yet has to wait. The steps below give the secret, allow the
  // connection and choose this device, and after them its mark appears in the note.
  await page.getByText("Has not run yet. Waits until all its network connections are approved.").waitFor();
  await page.getByLabel("Token").fill("sesame");
  await button("Add").click();
  await button("Allow connection").click();
  await dialog.getByRole("button", { name: "Allow connection" }).click();
  await button("Use this device").click();
  await expect.poll(() => application.read("A.md")).toContain("seen: true");
  const stored = () => application.read(".quimbel/plugin-data/shelf.json");
  // The job awaits its entry in the storage before it changes the note, so once `seen: true` is
  // there, a single read is enough.
  expect(await stored()).toContain('"looked"');
  await button("Remove plugin data").click();
  await page.getByTestId("confirm-dialog-confirm").click();
  // The lookahead is tied to the start and the `s` flag lets the dot cross line breaks, so the
  // whole file must lack `looked` and still contain `jobs.runner`.
  await expect.poll(stored, { message: "The choice of the device stays" }).toMatch(/^(?!.*looked).*jobs\.runner/s);

  // Opening the view does two things at once: it mounts the editor for the note and sends the
  // request.
  await button("Shelf").click();
  await page.locator(".plugin-view .cm-content").click();
  await page.keyboard.type("Written in its view");
  await expect.poll(() => application.read("A.md")).toContain("Written in its view");
  await openTab();
  await page.locator('[data-open="shelf"]').click();
  // Compares the whole list: one request came, with the secret typed above as its bearer token,
  // and its response has not closed yet.
  expect(seen).toEqual(["Bearer sesame"]);
  await button("Withdraw").click();
  await dialog.getByRole("button", { name: "Revoke approval" }).click();
  await expect.poll(() => seen).toEqual(["Bearer sesame", "ended"]);

  await page.getByRole("tab", { name: "Sync" }).click();
  await page.getByRole("switch", { name: "Sync plugin secrets" }).click();
  await page.getByText("Secrets stay on this device.", { exact: true }).waitFor();
});
