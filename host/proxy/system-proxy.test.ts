/*
 * Feeds `createProxyFinder` recorded command output and environment variables, with `run` replaced
 * so that no system program starts. The tables go through settings that name a proxy, settings
 * that name none, and addresses that carry credentials.
 */
import { expect, it } from "vitest";
import { createProxyFinder } from "./system-proxy";

/**
 * The list names two proxies, and the expected port 8080 proves that the `https=` entry is taken,
 * not `http=old:1`. `<local>` is what lets `intranet` through here, as no entry spells it out.
 */
const WINDOWS = `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    0x1
    ProxyServer    REG_SZ    http=old:1;https=proxy.corp:8080
    ProxyOverride    REG_SZ    *.corp;<local>
`;
const MAC = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.corp
    1 : intranet
  }
  HTTPSEnable : 1
  HTTPSPort : 8080
  HTTPSProxy : proxy.corp
}`;
const GNOME = `org.gnome.system.proxy ignore-hosts ['intranet', '*.corp']
org.gnome.system.proxy mode 'manual'
org.gnome.system.proxy.https host 'proxy.corp'
org.gnome.system.proxy.https port 8080
org.gnome.system.proxy.http host ''
`;

it.each([
  ["win32", WINDOWS, {}],
  ["darwin", MAC, {}],
  ["linux", GNOME, {}],
  ["linux", "", { HTTPS_PROXY: "http://proxy.corp:8080", no_proxy: "intranet, .corp" }],
])("finds the proxy of the system, and what is reached without it: %s", async (platform, output, env) => {
  const find = createProxyFinder({ env, platform, run: async () => ({ code: 0, output }) });
  const found = await Promise.all(["example.com", "wiki.corp", "intranet"].map(find));
  expect(found).toEqual([{ host: "proxy.corp", port: 8080, credentials: null }, null, null]);
});

it.each([
  ["win32", WINDOWS.replace("0x1", "0x0")],
  ["darwin", "<dictionary> {\n}"],
  ["linux", GNOME.replace("manual", "none")],
])("takes the straight way where there is none: %s", async (platform, output) => {
  // Only the Linux row contains "none", so it alone takes the path where the program gives no
  // result; the other two reach their parser.
  const run = async () => (output.includes("none") ? null : { code: 0, output });
  expect(await createProxyFinder({ env: {}, platform, run })("example.com")).toBeNull();
});

// `a%40b` is decoded to `a@b`, while `50%off` holds no valid escape and has to come back as
// written.
it.each([
  ["a%40b:c", "a@b:c"],
  ["ann:50%off", "ann:50%off"],
])("gives a proxy the name and the password that its address holds: %s", async (written, credentials) => {
  // The variable is read before any system setting, so the null from `run` plays no part.
  const find = createProxyFinder({ env: { HTTPS_PROXY: `http://${written}@proxy.corp` }, run: async () => null });
  expect(await find("example.com")).toMatchObject({ credentials });
});
