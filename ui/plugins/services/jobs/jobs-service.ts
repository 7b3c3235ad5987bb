/*
 * Gives a plug-in its job methods and, for its controller, a session that holds the jobs. A view
 * has no session and can't register, so its calls go to the session the jobs controller currently
 * names. With the network permission, the session also follows approvals, which decide whether its
 * jobs may run by themselves.
 */
import type { Disposable, PluginMethods } from "../../../records/plugin-api/method-types";
import { isPluginController } from "../../../records/plugin-api/methods";
import { PluginHostError } from "../../contracts/errors";
import type { JobSession } from "../../contracts/sessions";
import type { NetworkApprovalCandidate, PluginNetworkApprovalController } from "../network/approvals";
import { networkSessionOf } from "../network/network-service";
import { visibleNoteChanges } from "../note-changes";
import type { ServiceContext } from "../service-context";
import type { PluginJobSession } from "./job-session";

export interface JobServices {
  readonly methods: Partial<PluginMethods>;
  /** Null for views, which use the jobs of their controller. */
  readonly session: JobSession | null;
}

/** The jobs of a plug-in that declares some. */
export function openJobs(context: ServiceContext): JobServices {
  const { activation, vault, storage, jobs, approvals } = context;
  const { plugin, manifest, scope, caller } = activation;
  if (!manifest.contributes.jobs) return { methods: {}, session: null };
  const own = isPluginController(caller)
    ? jobs.createSession({
        ...{ plugin, manifest, scope, storage },
        subscribeNotes: (listener) => ({
          dispose: vault.listen((data) =>
            data.onVaultChange((event) => {
              const changes = visibleNoteChanges(data, event);
              // Changes that leave nothing visible don't reach the triggers.
              if (changes.length > 0) listener(changes);
            }),
          ),
        }),
      })
    : null;
  if (own && plugin.permissions.includes("network.request")) {
    // Not before an update has taken over: what was approved is that of the version which still runs.
    scope.subscribe(() => followApprovals(own, networkSessionOf(context), approvals));
  }
  const current = (): PluginJobSession => {
    // A controller keeps to its own session, even while an older version still runs. A view looks
    // the session up on each call, so after an update it reaches the new one.
    const session = own ?? jobs.sessionOf(plugin.id);
    if (session) return session;
    throw new PluginHostError("workspace-unavailable", "The plugin job scope is unavailable.");
  };
  const methods: Partial<PluginMethods> = {
    ...(own && { "jobs.register": (declaration, run) => own.register(declaration, run) }),
    "jobs.run": async (id) => current().runManual(id),
    "jobs.getStatus": async (id) => current().status(id),
    "jobs.listStatuses": async () => current().statuses(),
    "jobs.subscribe": (listener) => current().subscribe(listener),
  };
  return { methods, session: own };
}

/** Lets the jobs of a plug-in run by themselves while every address that it may ask is approved here. */
function followApprovals(
  session: PluginJobSession,
  candidate: NetworkApprovalCandidate,
  approvals: PluginNetworkApprovalController,
): Disposable {
  let turn = 0;
  const check = async () => {
    turn += 1;
    // Checks can overlap, and just the latest may decide: if the first answers after the second
    // has begun, its answer is dropped.
    const own = turn;
    const connections = await approvals.inspectAll(candidate).catch(() => []);
    // The length is tested because every is true for an empty list. A failed inspection gives such
    // a list too, and so counts as not approved.
    if (own === turn) session.setApproval(connections.length > 0 && connections.every(({ approved }) => approved));
  };
  // Holds scheduled jobs back until the first check has answered.
  session.setApproval(false);
  void check();
  return approvals.subscribe(({ pluginId, vaultIdentity, reason }) => {
    if (pluginId !== candidate.plugin.id || vaultIdentity !== candidate.vaultIdentity) return;
    // Anything but an approval takes effect at once, without waiting for the inspection. The check
    // below raises the turn immediately, so an older answer can't restore the approval.
    if (reason !== "approved") session.setApproval(false);
    void check();
  });
}
