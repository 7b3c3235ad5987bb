import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";

type Preferences = { [name: string]: boolean | number | Preferences };

/** What the browser would otherwise do on its own account. A note isn't a page of the web. */
const PREFERENCES: Preferences = {
  // A file that is exported goes where its owner wants it, and not silently into some folder.
  download: { prompt_for_download: true },
  // The passphrase of an encrypted vault must not end up in the browser's own store.
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  // A pressed link is connected to before anybody asks whether it may be followed. So a page embedded in a note could
  // tell a host what it has read. 2 stands for "never".
  net: { network_prediction_options: 2 },
  // The title of the window is that of a note, which may be gone by then.
  history: { saving_disabled: true },
};

/** Sets up the browser's profile. No browser may be running on it, for it writes the same file. */
export function preparePreferences(profile: string): void {
  const file = path.join(profile, "Default", "Preferences");
  let present: Preferences = {};
  try {
    present = JSON.parse(readFileSync(file, "utf8"));
  } catch {
    // The first start, or a file that the browser can't read either.
  }
  const wanted = withAll(present, PREFERENCES);
  if (wanted === present) return;
  try {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(`${file}.new`, JSON.stringify(wanted), { mode: 0o600 });
    renameSync(`${file}.new`, file);
  } catch {
    // The browser's own ways are better than no window.
  }
}

/** `present` itself when it already has all that is wanted. */
function withAll(present: Preferences, wanted: Preferences): Preferences {
  let result = present;
  for (const [name, value] of Object.entries(wanted)) {
    const before = present[name];
    const after = typeof value === "object" ? withAll(typeof before === "object" ? before : {}, value) : value;
    if (after !== before) result = { ...result, [name]: after };
  }
  return result;
}
