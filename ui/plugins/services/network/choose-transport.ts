import { getNativePluginNetworkTransport } from "../../../platform/desktop/registered-plugin-transport";
import { createBrowserPluginNetworkTransport } from "./browser-transport";
import { createNativeSender } from "./native-transport";
import type { ChooseTransport } from "./transport";

const chooseInBrowser = createBrowserPluginNetworkTransport();

/** The host where there is one; a browser reaches only reviewed sites. */
export const chooseTransport: ChooseTransport = (origin) => {
  const native = getNativePluginNetworkTransport();
  return native ? createNativeSender(native) : chooseInBrowser(origin);
};
