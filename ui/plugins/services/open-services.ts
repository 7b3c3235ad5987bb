/*
 * Assembles the methods and the job session that one activation of a plug-in works with. The outer
 * call makes the stores that activations share, and the function it returns builds a context for
 * each activation and hands it to the services in turn. Their methods are merged with those of the
 * jobs and wrapped, so that errors leave in the form of the contract.
 */
import type { PluginMethods } from "../../records/plugin-api/method-types";
import { methodOf, type PluginMethodName } from "../../records/plugin-api/methods";
import type { ActivationRequest, ActivationServices, OpenServices, PluginStorageService } from "../contracts/sessions";
import { assetsService } from "./assets";
import { componentsService } from "./components/components-service";
import { PluginCursorStore } from "./cursors";
import { dialogsService } from "./dialogs";
import { toPluginError } from "./errors";
import { openJobs } from "./jobs/jobs-service";
import { metadataService } from "./metadata";
import { networkService } from "./network/network-service";
import { notesService } from "./notes";
import { QuestionPace } from "./question-pace";
import { ScopedVault } from "./scoped-vault";
import { searchService } from "./search";
import { secretsService } from "./secrets/secrets-service";
import type { PluginService, ServiceContext } from "./service-context";
import { storageService } from "./storage-methods";
import { workspaceService } from "./workspace";

/** All services, each a module of its own. */
const SERVICES: readonly PluginService[] = [
  ...[storageService, notesService, metadataService, workspaceService],
  ...[searchService, assetsService, secretsService, networkService, dialogsService, componentsService],
];

/** As many as somebody makes who goes through a plug-in's list. */
const MAX_VISITS = 20;

export interface ServicePorts extends Pick<ServiceContext, "host" | "secrets" | "network" | "approvals" | "jobs"> {
  readonly storage: PluginStorageService;
}

/** Gives what one activation of a plug-in can call, whatever runs it. */
export function createOpenServices({ storage, ...ports }: ServicePorts): OpenServices {
  // Made once for all activations. Entries must therefore be told apart by owner, which for
  // cursors is the scope id.
  const cursors = new PluginCursorStore();
  const questions = new QuestionPace();
  const visits = new QuestionPace(MAX_VISITS);
  return (activation: ActivationRequest): ActivationServices => {
    const { plugin, manifest, scope } = activation;
    // Taken at activation and kept in the context, so the services of this activation work on the
    // same vault throughout.
    const vault = ScopedVault.require();
    const session = storage.open(plugin.id, manifest.contributes.settings ?? null);
    // The cursor store outlives the activation, so without this its cursors would stay behind
    // after the scope ends.
    scope.onDispose(() => cursors.clearOwner(scope.scopeId));
    const context: ServiceContext = { activation, vault, storage: session, cursors, questions, visits, ...ports };
    // Methods are merged by name, and a later service would replace an equal name without an
    // error. The same holds for the job methods below.
    const methods = Object.assign({}, ...SERVICES.map((service) => service(context))) as Partial<PluginMethods>;
    const jobs = openJobs(context);
    return { methods: withPluginErrors({ ...methods, ...jobs.methods }), jobs: jobs.session };
  };
}

/** What goes wrong in the application reaches a plug-in only in the words of the contract. */
function withPluginErrors(methods: Partial<PluginMethods>): Partial<PluginMethods> {
  const entries = Object.entries(methods).map(([name, method]) => {
    const run = method as (...values: readonly unknown[]) => unknown;
    const call = async (...values: readonly unknown[]) => {
      try {
        // The await matters: a bare return would let a rejected promise pass this catch
        // untranslated.
        return await run(...values);
      } catch (error) {
        throw toPluginError(error);
      }
    };
    // Stays synchronous, since the caller gets the returned value itself and not a promise of it.
    // Just errors thrown while opening are translated here.
    const open = (...values: readonly unknown[]) => {
      try {
        return run(...values);
      } catch (error) {
        throw toPluginError(error);
      }
    };
    // The contract's kind for the method name picks the wrapper, not whether the function happens
    // to be async.
    return [name, methodOf(name as PluginMethodName).kind === "call" ? call : open];
  });
  return Object.fromEntries(entries) as Partial<PluginMethods>;
}
