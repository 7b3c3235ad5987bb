import { readFile } from "node:fs/promises";

/** What Linux calls file systems that lie on other computers, or that programs provide. */
const DISTANT = /^(?:9p|afs|autofs|ceph|cifs|fuse|fuse\..+|glusterfs|lustre|nfs4?|smb3|smbfs|vboxsf|virtiofs)$/;

/**
 * Whether a folder lies where a call may never be answered: on a server that can be gone, say. It isn't touched to tell
 * that, since that would be such a call.
 */
export async function isDistant(folder: string): Promise<boolean> {
  if (process.platform === "win32") return folder.startsWith("\\\\");
  if (process.platform === "darwin") return folder.startsWith("/Volumes/");
  return DISTANT.test(kindOfDisk(folder, await readFile("/proc/self/mountinfo", "utf8").catch(() => "")));
}

/** `mounts` is the list of the system. What is mounted over another place comes later in it. */
export function kindOfDisk(folder: string, mounts: string): string {
  let place = "";
  let kind = "";
  for (const line of mounts.split("\n")) {
    const [mount = "", source = ""] = line.split(" - ");
    const at = (mount.split(" ")[4] ?? "").replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(parseInt(code, 8)));
    const holds = at !== "" && `${folder}/`.startsWith(at.endsWith("/") ? at : `${at}/`);
    if (holds && at.length >= place.length) [place, kind] = [at, source.split(" ")[0] ?? ""];
  }
  return kind;
}
