import { mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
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
  // See `endHistory`.
  history: { saving_disabled: true },
};

/** Sets up the browser's profile. No browser may be running on it, for it writes the same files. */
export function prepareProfile(profile: string): void {
  const folder = path.join(profile, "Default");
  try {
    endHistory(folder);
  } catch {
    // As below.
  }
  preparePreferences(path.join(folder, "Preferences"));
}

/**
 * The title of the window is that of a note, and fields of the page hold its properties. The browser would remember both
 * after the note is locked or gone, in its history and for windows to be opened again. There is no setting for the latter;
 * but where a file lies in place of their folder, they are written nowhere.
 */
function endHistory(folder: string): void {
  const sessions = path.join(folder, "Sessions");
  if (statSync(sessions, { throwIfNoEntry: false })?.isFile()) return;
  for (const name of ["Sessions", "History", "History-journal", "Top Sites", "Top Sites-journal"]) {
    rmSync(path.join(folder, name), { recursive: true, force: true });
  }
  mkdirSync(folder, { recursive: true });
  writeFileSync(sessions, "");
}

function preparePreferences(file: string): void {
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
