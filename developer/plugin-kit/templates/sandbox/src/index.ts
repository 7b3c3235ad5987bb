import { bootstrapSandboxPlugin, type SandboxBootstrapValue } from "@quimbel/plugin-sdk/sandbox";
import { activate } from "./activate";

/** The application defines it before the page's scripts run. */
const { __QUIMBEL_SANDBOX__: bootstrap } = globalThis as unknown as {
  readonly __QUIMBEL_SANDBOX__: SandboxBootstrapValue;
};

void bootstrapSandboxPlugin(bootstrap, activate);
