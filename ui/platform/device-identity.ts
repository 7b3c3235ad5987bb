import type { IStateStore } from "./state-store";

/** This installation, as other devices of a vault see it. */
export interface DeviceIdentity {
  readonly id: string;
  readonly label: string;
}

const DEVICE_ID_KEY = "quimbel-device-id";
/** Files what belongs to no vault. No vault has an empty name. */
const NO_VAULT = "";
const MAX_PLATFORM_CHARACTERS = 64;

interface PlatformSource {
  readonly platform?: string;
  readonly userAgentData?: { readonly platform?: string };
}

/** The identity is made when it is first asked for, and kept. Where nothing can be kept, it lasts for this window. */
export async function getDeviceIdentity(
  store: IStateStore,
  source: PlatformSource = navigator,
): Promise<DeviceIdentity> {
  const reported = source.userAgentData?.platform || source.platform || "";
  const platform = reported.replace(/\p{C}/gu, "").trim().slice(0, MAX_PLATFORM_CHARACTERS);
  const name = globalThis.quimbelNative ? "Quimbel desktop" : "Quimbel web";
  return Object.freeze({ id: await deviceId(store), label: platform === "" ? name : `${name} on ${platform}` });
}

/** For as long as this window lasts. */
let fresh: string | null = null;

async function deviceId(store: IStateStore): Promise<string> {
  fresh ??= earlierId() ?? crypto.randomUUID();
  try {
    return (await store.keep(NO_VAULT, DEVICE_ID_KEY, fresh)) as string;
  } catch {
    return fresh;
  }
}

/** Earlier versions kept it where a power cut took it back. */
function earlierId(): string | null {
  try {
    return localStorage.getItem(DEVICE_ID_KEY) || null;
  } catch {
    return null;
  }
}
