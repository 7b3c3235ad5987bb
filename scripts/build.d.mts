export function buildIfChanged(): Promise<boolean>;
export function runProgram(entry: string): Promise<unknown>;
