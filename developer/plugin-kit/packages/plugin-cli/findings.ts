interface Finding {
  readonly code: string;
  readonly message: string;
  /** In the manifest. */
  readonly path?: string | undefined;
  readonly file?: string | undefined;
}

/** What the application found, in its own words, one line each. */
export function tellFindings(problem: string, findings: readonly Finding[]): Error {
  const lines = findings.map(({ code, message, path, file }) => {
    const place = [file, path].filter(Boolean).join(" ");
    return `  ${place === "" ? "" : `${place}: `}${message} (${code})`;
  });
  return new Error([problem, ...lines].join("\n"));
}
