/*
 * Wraps the registering methods of a plug-in's services so that each registration also ticks its
 * ID off a set filled from the manifest. When the set is empty, `complete` resolves; nothing here
 * rejects it or sets a time limit, so a caller that waits must bring its own.
 */
import type { PluginMethods } from "../../records/plugin-api/method-types";
import type { JsonValue } from "../../records/plugin-api/shapes";
import { registerCommand } from "../host/activation-api";
import type { PageActivation } from "../host/loaded-plugin";

/**
 * What code behind a port calls for its whole plug-in. Commands and jobs that it registers become the plug-in's own;
 * `complete` settles when all are there that the manifest declares.
 */
export function controllerMethods({ activation, generation, services }: PageActivation): {
  readonly methods: Partial<PluginMethods>;
  readonly complete: Promise<void>;
} {
  const { scope, manifest } = activation;
  const { commands = [], jobs = [] } = manifest.contributes;
  // One set serves both kinds, since contribution IDs are unique across a manifest.
  const awaited = new Set([...commands, ...jobs].map(({ id }) => id));
  const complete = Promise.withResolvers<void>();
  const arrived = (id: string) => {
    awaited.delete(id);
    if (awaited.size === 0) complete.resolve();
  };
  // With nothing declared, no registration may ever come to settle the promise.
  if (awaited.size === 0) complete.resolve();
  const registerJob = services.methods["jobs.register"];
  const methods: Partial<PluginMethods> = {
    ...services.methods,
    "commands.register": (declaration, handler) => {
      const registration = registerCommand(scope, generation, services.jobs, declaration, (input, context) =>
        handler(input as JsonValue | null, context),
      );
      // Comes after the registration, so one that throws leaves its ID awaited.
      arrived(declaration.id);
      return registration;
    },
    ...(registerJob && {
      "jobs.register": (declaration, run) => {
        const registration = registerJob(declaration, run);
        arrived(declaration.id);
        return registration;
      },
    }),
  };
  return { methods, complete: complete.promise };
}
