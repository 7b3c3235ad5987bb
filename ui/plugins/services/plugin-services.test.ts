/*
 * Takes one job through the assembled services, from its registration to the request it sends,
 * with an in-memory database and a transport that records requests and answers 200. The job is
 * held up by one thing after another, first the missing approval and then the missing runner, and
 * the test clears each before a change to the watched note sets the job off. Afterwards it opens
 * the plug-in under a second digest as a preview, and at last revokes the approval. All steps
 * share one vault and one set of services, and each relies on the ones before it.
 */
import { IDBFactory } from "fake-indexeddb";
import { afterEach, expect, it, vi } from "vitest";
import type { DesktopNetworkRequest } from "../../platform/desktop/plugin-network-transport";
import type { JobDeclaration } from "../../records/plugin-api/jobs";
import type { PluginJobRunContext } from "../../records/plugin-api/method-values";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { createPluginScope } from "../host/plugin-scope";
import { PluginStorage } from "./storage";
import { activateTestPlugin, createTestServices } from "./test-services";

afterEach(() => installActiveDataLayer(null));

it("lets a job send a secret to an approved address when a note changes", async () => {
  const { data } = await openTestVault({ "A.md": noteText("a", "A") }, { personalVaultIdentity: "vault" });
  installActiveDataLayer(data);
  const sent: DesktopNetworkRequest[] = [];
  const { services } = createTestServices(new PluginStorage(new IDBFactory()), {
    chooseTransport: () => async (request) => {
      sent.push(request);
      return { status: 200, headers: {}, body: [] };
    },
  });
  // `noteSetting` names the setting that holds the note's id, not the note. Setting "watched" to
  // "a" below is what ties the trigger to A.md.
  const triggers = [{ type: "vault-change", noteSetting: "watched" }] as const;
  const job: JobDeclaration = { id: "send", title: "Send", concurrency: "skip-if-running", triggers };
  const fields = [
    { key: "watched", type: "note", title: "Note", storage: "local" },
    { key: "token", type: "secret", title: "Token", storage: "encrypted-secret" },
  ];
  const { plugin, manifest, methods, jobs } = activateTestPlugin(services, {
    permissions: ["jobs.schedule", "network.request", "secrets.use"],
    network: [{ id: "api", origin: "https://api.example.com" }],
    contributes: { jobs: [job], settings: { sections: [{ id: "general", title: "General", fields }] } },
  });
  // The credential carries only the key of the secret's setting. The value "sesame" appears first
  // in the headers that the transport gets.
  const send = vi.fn((_: PluginJobRunContext) =>
    methods["network.request"]({
      ...{ connection: "api", path: "/", method: "GET", responseType: "text" },
      credential: { type: "bearer", secret: "token" },
    }),
  );
  methods["jobs.register"](job, send);
  await methods["settings.set"]("watched", "a");
  await jobs!.activate(methods["assets.watch"]);
  const pause = async () => (await methods["jobs.getStatus"]("send")).pausedReason;

  // Approval and runner are both missing here; the approval is the one reported.
  await vi.waitFor(async () => expect(await pause()).toBe("approval-required"));
  const candidate = { plugin, manifest, vaultIdentity: "vault", settings: { get: methods["settings.get"] } };
  await services.approvals.approve(candidate, "api", await services.approvals.prepare(candidate, "api"));
  await vi.waitFor(async () => expect(await pause()).toBe("runner-not-designated"));
  await services.jobs.designateRunner("shelf");
  await services.secrets.put("shelf", "token", new TextEncoder().encode("sesame"));
  expect([await methods["secrets.has"]("token"), await pause()]).toEqual([true, null]);

  await data.update("a", { area: "x" });
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  expect(sent[0]).toMatchObject({ url: "https://api.example.com/", headers: { Authorization: "Bearer sesame" } });
  const scope = createPluginScope({ pluginId: "shelf", workspaceContext: { kind: "personal" }, mode: "staging" });
  services.open({ plugin: { ...plugin, digest: "sha256:2" }, manifest, scope, caller: "native", preview: true });
  // Gives whatever the opening set off a turn to run, as the check below doesn't wait for a
  // change.
  await new Promise((resolve) => setTimeout(resolve));
  expect(await pause(), "An update on trial takes nothing from the version that runs").toBeNull();

  await services.approvals.revoke(candidate, "api");
  await data.update("a", { area: "y" });
  // The second change would have made it two calls.
  expect([await pause(), send.mock.calls.length]).toEqual(["approval-required", 1]);
});
