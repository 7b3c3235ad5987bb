/** Notes as people bring them along, for tests: each command has to cope with all of them. */
export const AWKWARD_NOTES: readonly (readonly [string, string])[] = [
  ["blank lines around headings", "intro\n\n# A\n\na\n\n## B\n\nb\n\n## C\n\nc\n\n# D\n\nd\n"],
  ["no blank lines, and none at the end", "# A\na\n## B\nb\n### C\n# D\nd"],
  ["Windows line ends", "# A\r\n\r\na\r\n\r\n## B\r\nb\r\n\r\n# D\r\n\r\nd"],
  ["comments in code", "# A\n```sh\n# no heading\n```\n## B\n~~~\n## nor this\n~~~\n# C\n\n    # x\n"],
  ["several headings of one name", "# Notes\n\n## Notes\n\n## Notes\n\nn\n\n# Notes\n"],
  [
    "anchors of other programs",
    "# A ^12\n\n## B <!--^=constructor-->\n\nb ^p-1\n\n# C <!--^=__proto__-->\n\n## ^12x\n",
  ],
  ["indented text at the ends", "# A\n\n    a\n\n# B\n\n- b\n\n    c\n\n\n# C\n\td\n"],
  ["headings in comments", "# A\n\na\n\n<!--\n# no\n\n## no\n-->\n\n## B\n\nb\n\n# D\n"],
  ["skipped levels", "### A\n# B\n#### C\n###### D\n## E\n"],
];
