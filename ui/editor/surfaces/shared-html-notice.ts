/** Shown in place of an HTML page where other people's files are. */
export const sharedWorkspaceHtmlNotice = "Interactive pages don't run in shared folders.";
