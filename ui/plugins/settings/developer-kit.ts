const VERSION = "1.0.0";
const SERVED = `/markdown/developer/plugin-kit/${VERSION}`;
const ARCHIVE = `quimbel-plugin-kit-${VERSION}.tar`;

/** The kit for authors of plug-ins, as the application serves it. */
export const DEVELOPER_KIT = Object.freeze({
  scaffolderVersion: VERSION,
  cliVersion: VERSION,
  /** To be entered in the unpacked kit. */
  bootstrapCommand: "node bootstrap.mjs --name my-plugin --template vanilla ../my-plugin",
  downloadUrl: `${SERVED}/${ARCHIVE}`,
  downloadFileName: ARCHIVE,
  /** Instructions for assistants that write code. */
  skillUrl: `${SERVED}/kit/skills/quimbel-plugin-development/SKILL.md`,
  skillDownloadFileName: "SKILL.md",
});
