/*
 * Feeds reports as npm, node-gyp and compilers print them to `causeIn`, and compares the one
 * sentence that it gives back. Known causes such as a full disk are looked for in the whole report
 * first, and the signs for single lines only after that.
 */
import { expect, it } from "vitest";
import { causeIn } from "./setup.mjs";

// In the third row the compiler's `error:` wins, since that sign skips "`make` failed". In the
// last row the line of prebuild-install is dropped before causes are looked for, so its EAI_AGAIN
// doesn't hide the missing make.
it.each([
  [
    "gyp ERR! build error\ngyp ERR! stack Error: not found: make\ngyp ERR! stack at which (lib/index.js:77:9)",
    "not found: make",
  ],
  [
    "gyp ERR! find Python\ngyp ERR! stack Error: Could not find any Python installation to use\nnpm error code 1",
    "Could not find any Python installation to use",
  ],
  [
    "../src/data.cpp:36:17: warning: this may fall through\n../src/data.cpp:40:1: error: expected ‘;’ before ‘}’\nmake: *** [data.o] Error 1\ngyp ERR! stack Error: `make` failed with exit code: 2",
    "expected ‘;’ before ‘}’",
  ],
  ["ld: final link failed: No space left on device\ncollect2: error: ld returned 1 exit status", "The disk is full."],
  [
    "make: Entering directory '/x'\nmake: printf: No such file or directory\nmake: *** [a.mk:16: a] Error 127\ngyp ERR! stack Error: `make` failed with exit code: 2",
    "printf: No such file or directory",
  ],
  ["npm error code EACCES\nnpm error path /home/ann/.npm", "You may not write in /home/ann/.npm."],
  [
    "npm error code EAI_AGAIN\nnpm error syscall getaddrinfo",
    "There is no network, or it doesn't let the download through.",
  ],
  ["prebuild-install warn install getaddrinfo EAI_AGAIN\ngyp ERR! stack Error: not found: make", "not found: make"],
])("finds what went wrong in a report of npm or a compiler: %j", (output, cause) => {
  expect(causeIn(output)).toBe(cause);
});
