/*
 * Runs each plug-in request from validation to the finished answer. A request is admitted against
 * the limits, checked for a current approval, sent with its credential and followed through
 * redirects within its origin. One abort controller per request gathers what can end it early: the
 * caller's signal, the timeout, a withdrawn approval and disposal. The set of running requests
 * serves both the concurrency limit and the search for requests to abort.
 */
import { untilAborted } from "../../../../shared/until-aborted";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";
import type { Disposable } from "../../../records/plugin-api/method-types";
import type { PluginNetworkRequestDto, PluginNetworkResponseDto } from "../../../records/plugin-api/method-values";
import type { StorageSession } from "../../contracts/sessions";
import type { NetworkApprovalCandidate, PluginNetworkApprovalController } from "./approvals";
import { applyNetworkCredential, type WithSecret } from "./credentials";
import { PluginNetworkError } from "./network-error";
import { type ValidatedNetworkRequest, validatePluginNetworkRequest } from "./request-rules";
import { readNetworkResponse } from "./response";
import type { ChooseTransport, SendNetworkRequest, TransportResponse } from "./transport";

/** One running plug-in, as it asks the network. */
export interface NetworkSession extends NetworkApprovalCandidate {
  readonly settings: StorageSession["settings"];
  readonly withSecret: WithSecret | null;
}

export interface PluginNetworkPorts {
  readonly approvals: PluginNetworkApprovalController;
  readonly chooseTransport: ChooseTransport;
  readonly timers: { setTimeout(work: () => void, delayMs: number): unknown; clearTimeout(timer: unknown): void };
  readonly now: () => number;
}

/**
 * The three ids are compared with those of an approval event; the controller is what ends the
 * request.
 */
interface RunningRequest {
  readonly vaultIdentity: string;
  readonly pluginId: string;
  readonly connectionId: string;
  readonly controller: AbortController;
}

const { networkConcurrentRequestsPerPlugin, networkStartsPerPluginPerMinute, networkRedirects } = PLUGIN_LIMITS;
const MINUTE = 60_000;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

/** The only way from a plug-in to the network: to the exact origins that somebody approved on this device. */
export class PluginNetworkController {
  private readonly running = new Set<RunningRequest>();
  /** When the requests of the last minute began, by plug-in. */
  private readonly starts = new Map<string, readonly number[]>();
  private readonly approvalListener: Disposable;

  constructor(private readonly ports: PluginNetworkPorts) {
    // Every reason except "approved" means that the approval is gone, so each running request on
    // that connection is aborted with an error that says so.
    this.approvalListener = ports.approvals.subscribe(({ reason, vaultIdentity, pluginId, connectionId }) => {
      if (reason === "approved") return;
      for (const each of this.running) {
        const isOver =
          each.vaultIdentity === vaultIdentity && each.pluginId === pluginId && each.connectionId === connectionId;
        if (isOver) each.controller.abort(revoked());
      }
    });
  }

  /**
   * Keeps the approvals of a running plug-in in line with what it is and where its settings lead. Requests to an old
   * address end at once.
   */
  followSettings(session: NetworkSession): Disposable {
    const { approvals } = this.ports;
    const ignore = (error: unknown) => console.warn("[plugins] network approvals could not be updated:", error);
    approvals.reconcile(session).catch(ignore);
    // Without a connection whose address is held in a setting, no setting can move one, so there
    // is nothing to listen to. The approvals are still reconciled above.
    if (!session.manifest.network?.some(({ originSetting }) => originSetting !== undefined)) return { dispose() {} };
    return session.settings.subscribe((keys) => {
      for (const key of keys) approvals.revokeForSetting(session, key).catch(ignore);
    });
  }

  async request(session: NetworkSession, request: PluginNetworkRequestDto): Promise<PluginNetworkResponseDto> {
    // Validation comes before admission, so a malformed request uses up neither a place nor a
    // start.
    const validated = validatePluginNetworkRequest(request);
    const { plugin, vaultIdentity } = session;
    const { timers, approvals, chooseTransport } = this.ports;
    const { connection: connectionId, timeoutMs } = validated;
    const controller = new AbortController();
    const entry: RunningRequest = { vaultIdentity, pluginId: plugin.id, connectionId, controller };
    // Nothing is awaited between this check and the entry in the set, so two simultaneous calls
    // can't both take the last place. If it throws, there is no timer or listener to clear yet.
    this.admit(plugin.id);
    this.running.add(entry);
    const cancel = () => controller.abort(cancelled());
    // A signal that has already aborted doesn't fire the event again, so its state is read as
    // well.
    if (request.signal?.aborted) cancel();
    request.signal?.addEventListener("abort", cancel, { once: true });
    // The timeout covers everything from here: the approval check, all redirects and the reading
    // of the body.
    const timer = timers.setTimeout(() => controller.abort(timedOut()), timeoutMs);
    try {
      const { origin } = await approvals.requireCurrent(session, connectionId);
      // The await matters: without it the finally block would clear the timer and drop the entry
      // while the exchange was still going on, and a revocation would no longer find it.
      return await this.exchange(session, validated, origin, chooseTransport(origin), controller.signal);
    } catch (error) {
      // What an aborted connection says of itself tells nobody why.
      if (!(error instanceof PluginNetworkError)) controller.signal.throwIfAborted();
      // A PluginNetworkError passes unchanged even after an abort. Any other error gets here only
      // if the signal hasn't aborted.
      throw error;
    } finally {
      timers.clearTimeout(timer);
      request.signal?.removeEventListener("abort", cancel);
      this.running.delete(entry);
    }
  }

  private admit(pluginId: string): void {
    const now = this.ports.now();
    // A start counts while it is less than 60,000 ms old: at 59,999 it still does, at 60,000 it
    // doesn't.
    const starts = (this.starts.get(pluginId) ?? []).filter((time) => now - time < MINUTE);
    // Both limits go by the plug-in id alone, so sessions of one plug-in in different vaults share
    // them.
    const active = [...this.running].filter((each) => each.pluginId === pluginId).length;
    if (active >= networkConcurrentRequestsPerPlugin) {
      const message = "This plugin already has four active network requests.";
      throw new PluginNetworkError("rate-limit", "concurrency-limit", message);
    }
    if (starts.length >= networkStartsPerPluginPerMinute) {
      const message = "This plugin has reached its network request start limit.";
      throw new PluginNetworkError("rate-limit", "start-rate-limit", message);
    }
    // Only admitted requests are recorded, so refused attempts don't prolong the wait. Saving the
    // filtered list also drops the expired times.
    this.starts.set(pluginId, [...starts, now]);
  }

  /** Sends the request, and again wherever the same origin redirects it. */
  private async exchange(
    session: NetworkSession,
    request: ValidatedNetworkRequest,
    origin: string,
    send: SendNetworkRequest,
    signal: AbortSignal,
  ): Promise<PluginNetworkResponseDto> {
    const { method, body, responseType } = request;
    let url = new URL(request.path, origin);
    // The query belongs to the first address only; a redirect target brings its own. Appending
    // keeps names that occur more than once.
    for (const [name, value] of request.query) url.searchParams.append(name, value);
    const visited = new Set([url.href]);
    while (true) {
      const { href } = url;
      // The credential is applied anew in each round, so the secret is lent again for every
      // redirect. That relies on redirectTarget never returning an address of another origin.
      const sending = applyNetworkCredential(session, request, signal, (headers) =>
        untilAborted(send({ url: href, method, headers, body, signal }), signal),
      );
      const response = await untilAborted(sending, signal);
      if (!Number.isInteger(response.status) || response.status < 100 || response.status > 599) {
        response.discard?.();
        throw unavailable("invalid-transport-response", "The plugin network transport returned an invalid response.");
      }
      if (!REDIRECTS.has(response.status)) {
        // Any status outside the redirect set ends the loop, including errors such as 404 and a
        // 304.
        return untilAborted(readNetworkResponse(response, method, responseType), signal);
      }
      // The body of a redirect is given up before the target is judged, so it is let go even when
      // the redirect is refused.
      response.discard?.();
      url = redirectTarget(response, url, method, visited);
      visited.add(url.href);
    }
  }

  /**
   * Aborted requests leave the set through their own finally blocks, so it isn't emptied here.
   */
  dispose(): void {
    this.approvalListener.dispose();
    for (const { controller } of this.running) controller.abort(cancelled());
  }
}

function redirectTarget({ headers }: TransportResponse, from: URL, method: string, visited: ReadonlySet<string>): URL {
  const location = Object.entries(headers).find(([name]) => name.toLowerCase() === "location")?.[1];
  const target = location === undefined ? null : URL.parse(location, from);
  if (!target) throw unavailable("invalid-redirect", "The plugin network transport returned an invalid redirect.");
  if (method !== "GET" && method !== "HEAD") {
    const message = "Redirects are not permitted for this request method.";
    throw new PluginNetworkError("permission-denied", "redirect-method-denied", message);
  }
  // The set starts with the first address, so at the nth redirect it holds n entries. With a limit
  // of 3, the third redirect passes (3 > 3 is false) and the fourth fails.
  if (visited.size > networkRedirects) {
    throw unavailable("redirect-limit", "The plugin network request exceeded the redirect limit.");
  }
  if (target.origin !== from.origin || target.username !== "" || target.password !== "") {
    const message = "The plugin network request refused a cross-origin redirect.";
    throw new PluginNetworkError("permission-denied", "cross-origin-redirect", message);
  }
  // Fragments aren't sent to a server, so "/list#a" and "/list#b" must count as one address for
  // the loop check below.
  target.hash = "";
  if (!visited.has(target.href)) return target;
  throw unavailable("redirect-loop", "The plugin network request encountered a redirect loop.");
}

function unavailable(reason: string, message: string): PluginNetworkError {
  return new PluginNetworkError("transport-unavailable", reason, message);
}

function timedOut(): PluginNetworkError {
  return new PluginNetworkError("timeout", "deadline", "The plugin network request timed out.");
}

function cancelled(): PluginNetworkError {
  return new PluginNetworkError("cancelled", "cancelled", "The plugin network request was cancelled.");
}

function revoked(): PluginNetworkError {
  const message = "The approval of this plugin connection was withdrawn.";
  return new PluginNetworkError("cancelled", "origin-approval-revoked", message);
}
