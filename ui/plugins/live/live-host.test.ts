/*
 * Checks two things `LiveHost` guards: an id under which data or secrets are left, and the words
 * of an error that may quote private files. The first test runs a real controller over storage in
 * memory, the second a stub controller over a test vault, since there only permissions and thrown
 * errors matter.
 */
import { IDBFactory } from "fake-indexeddb";
import { afterEach, expect, it } from "vitest";
import { validLiveManifest } from "../../records/plugin-api/test-manifest";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { openPackages } from "../host/test-packages";
import { ThrownErrors } from "../host/thrown-errors";
import { PluginStorage } from "../services/storage";
import { createTestServices } from "../services/test-services";
import { PluginManagementController } from "../settings/controller";
import { LiveHost } from "./live-host";

// The second test installs its vault globally; left there, it would reach the next case.
afterEach(() => installActiveDataLayer(null));

/**
 * The secret stored below for "jira" has this key.
 */
const token = { key: "token", title: "Token", type: "secret", storage: "encrypted-secret" };
const contributes = { settings: { sections: [{ id: "account", title: "Account", fields: [token] }] } };

it("gives a small tool that is yet to be made nothing of what another plug-in has left under its id", async () => {
  const { manager } = await openPackages({});
  const storage = new PluginStorage(new IDBFactory());
  const { services } = createTestServices(storage);
  const controller = new PluginManagementController({
    ...{ manager, storage, services, thrownErrors: new ThrownErrors(), runtimes: [] },
    ...{ revisions: () => Promise.reject() as never, removePackage: async () => undefined },
  });
  const live = new LiveHost({ controller, openServices: services.open, others: {} as never });
  const manifestOf = (id: string) => validLiveManifest({ id, permissions: ["secrets.use"], contributes });
  await storage.open("shelf", null).storage.synced.set("books", 3);
  await services.secrets.put("jira", "token", new Uint8Array([1]));
  for (const id of ["shelf", "jira"]) {
    // The empty code doesn't matter: `check` returns at the used id, before it looks at the
    // JavaScript. "shelf" is refused for stored data, "jira" for a secret.
    const found = await live.check({ manifest: manifestOf(id), javascript: "", css: "" }, true);
    expect(found).toMatchObject([{ code: "live.id-used" }]);
  }
  expect(await controller.wouldInherit(manifestOf("new"))).toBe(false);
});

// The words are withheld just where both hold: the tool has `assets.read` and the vault has a
// private file. `pay.csv` becomes private through the embed in the private diary.
it.each([
  ["may read files of private notes", ["assets.read"], "![[pay.csv]]", /^Something went wrong in its code\./],
  ["may read files, none of which is private", ["assets.read"], "", /^Bad row$/],
  ["may read no files", [], "![[pay.csv]]", /^Bad row$/],
])(
  "tells the assistant what went wrong in a small tool, in its own words or not, if that %s",
  async (_, permissions, diary, expected) => {
    const { data } = await openTestVault(
      { "Diary.md": noteText("diary", "Diary", diary, "private: true\n"), "pay.csv": "1" },
      { personalVaultIdentity: "vault" },
    );
    installActiveDataLayer(data);
    const controller = {
      find: () => ({ permissions }),
      getRuntimeDiagnostics: () => [],
      getThrownErrors: () => [{ phase: "view-mount", text: "Bad row" }],
    };
    const live = new LiveHost({ controller } as never);
    const [said] = await live.diagnosticsOf("shelf");
    expect(said?.message).toMatch(expected);
  },
);
