/**
 * Lets TypeScript callers use the plain script; without `folders` it starts at the working
 * directory.
 */
export function sourceFiles(folders?: readonly string[]): string[];
