/** This installation, as other devices of a vault see it. */
export interface DeviceIdentity {
  readonly id: string;
  readonly label: string;
}

const DEVICE_ID_KEY = "quimbel-device-id";
const MAX_PLATFORM_CHARACTERS = 64;

interface PlatformSource {
  readonly platform?: string;
  readonly userAgentData?: { readonly platform?: string };
}

/** The identity is made when it is first asked for, and kept. Where nothing can be kept, it lasts for this window. */
export function getDeviceIdentity(
  store: Pick<Storage, "getItem" | "setItem"> = localStorage,
  source: PlatformSource = navigator,
): DeviceIdentity {
  const reported = source.userAgentData?.platform || source.platform || "";
  const platform = reported.replace(/\p{C}/gu, "").trim().slice(0, MAX_PLATFORM_CHARACTERS);
  const name = globalThis.quimbelNative ? "Quimbel desktop" : "Quimbel web";
  return Object.freeze({ id: deviceId(store), label: platform === "" ? name : `${name} on ${platform}` });
}

function deviceId(store: Pick<Storage, "getItem" | "setItem">): string {
  const fresh = crypto.randomUUID();
  try {
    const known = store.getItem(DEVICE_ID_KEY);
    if (!known) store.setItem(DEVICE_ID_KEY, fresh);
    return known || fresh;
  } catch {
    return fresh;
  }
}
