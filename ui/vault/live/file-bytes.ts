/** The body of a file as editors hold it: they know line feeds only. The file keeps its own line ends. */
export function liveBodyText(fileBody: string): string {
  return fileBody.includes("\r") ? fileBody.replace(/\r\n?/g, "\n") : fileBody;
}
