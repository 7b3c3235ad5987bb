import { VAULT_CONFIG_FOLDER } from "../../note/registry-files";

// Every limit, delay and name of sync that is this device's own business. What server and peers have to know stands
// with the wire protocol.

/** What a vault remembers of the folders that its owner shares. It syncs to the owner's other devices. */
export const OWNER_SHARES_PATH = `${VAULT_CONFIG_FOLDER}/shared-folders.json`;
/** The keys of one's own shares, sealed with the vault's key. It syncs, so that each of the owner's devices has them. */
export const SHARE_KEYS_PATH = `${VAULT_CONFIG_FOLDER}/share-keys.json`;

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const KiB = 1024;
const MiB = 1024 * KiB;

/** A file is sealed once it has rested this long, or that long after its first change. */
export const SETTLE_MIN_MS = SECOND;
export const SETTLE_MAX_MS = 3 * SECOND;
/** Within it a file that vanished is looked for under another name. A watcher tells both halves of a move apart. */
export const MOVE_WINDOW_MS = 3 * SECOND;
/** A file written this shortly before the last look may have changed since without another time. */
export const COARSE_TIME_MS = 2 * SECOND;

/** Shorter files overtake all others on their way: nobody waits for a thousand pictures to read a word. */
export const SHORT_BYTES = 64 * KiB;

export const MAX_IN_FLIGHT = 64;
/** As many files lie ready to leave. */
export const MAX_SEALED = 2 * MAX_IN_FLIGHT;
/** Has room for the longest message beside many short ones. */
export const MAX_IN_FLIGHT_BYTES = 24 * MiB;
/** Videos on their way at the same time. Each is in memory as a whole. */
export const MAX_UPLOADS = 2;
export const MAX_DOWNLOADS = 2;
export const SEND_TIMEOUT_MS = 2 * MINUTE;
export const ANSWER_TIMEOUT_MS = MINUTE;
export const RETRY_DELAY = Object.freeze({ firstMs: SECOND, longestMs: 5 * MINUTE });
/** What came from others and lies open in memory until it is written, but for one file, which may be longer. */
export const MAX_OPENED_BYTES = 128 * MiB;
/** Longer files are never read: all of it would have to be in memory, to find out that no server takes it. */
export const LONGEST_READ_BYTES = 1024 * MiB;
/** An account that was full may have room again. */
export const FULL_ACCOUNT_RETRY_MS = 60 * MINUTE;
/** Once it takes something, the shortest of what it refused is tried. It may only have had room for a few words. */
export const ROOM_PROBE_MS = 5 * MINUTE;

/** So many files are deleted elsewhere without a question. More are, too, if they are less than a tenth of the vault. */
export const FEW_DELETIONS = 50;

/** Larger versions are not kept with a conflict, which then offers only the file that is there. */
export const MAX_EVIDENCE_BYTES = 64 * MiB;
export const MAX_EVIDENCE_BYTES_TOGETHER = 128 * MiB;
/** With more, a report would be too long for the server. */
export const MAX_REPORTED_BYTES = 10 * MiB;

/** About what one reading of the state store takes at most. Each further one costs as much as a thousand records. */
export const STATE_PAGE_BYTES = 16 * MiB;

/** As many sections of a conflict report as the metadata of one revision has room for. */
export const MAX_SETTLED_SECTIONS = 40;

/** Names longer than any that the server gives are not worth remembering. */
export const MAX_REVISION_ID_LENGTH = 4 * KiB;

/** What the name of a folder ends in that holds what isn't for those who have the shared one beside it. */
export const NOT_SHARED = " (not shared)";

/** The database of this device in which all of sync's records lie. */
export const SYNC_STATE_DATABASE = "quimbel-sync-state";
export const SYNC_STATE_STORE = "records";

/** What the keys of a vault's records begin with. */
export const STATE_KEYS = Object.freeze({
  file: "file:",
  head: "head:",
  outbox: "outbox:",
  sealed: "sealed:",
  nextSequence: "next-sequence",
  baseRefs: "base-refs:",
  baseBytes: "base-bytes:",
  baseInfo: "base-info:",
  /** Once none is left that an earlier version of the application kept readable. */
  areBasesSealed: "are-bases-sealed",
  report: "unfinished-report:",
  suppressed: "suppressed:",
  privatePlace: "private-place:",
  secretContent: "secret-content:",
  passedClashes: "passed-clashes:",
  /** Until a device has compared what it has with the server for the first time. */
  joining: "joining",
  /** Until all has come that the server had when somebody connected the folder. */
  meeting: "meeting",
  /** How far the files have been read that nothing shows to have changed. */
  dailyReading: "daily-reading",
  /** Until a device has seen all that was changed while it couldn't send, and what lay there before it was connected. */
  forNobody: "for-nobody",
  /** Files that are gone, until somebody has said whether they are to be deleted everywhere. */
  undecidedDeletions: "undecided-deletions",
});
