import { type MarkdownConfig, Table } from "@lezer/markdown";

/** Rows below this one are drawn as a grid only, and nobody asks for the markup inside them. */
const MAX_PARSED_ROWS = 50;

const [tableBlock] = Table.parseBlock!;

/** Tables whose length doesn't slow down typing: each change to one parses it anew as a whole. */
export const tableSyntax: MarkdownConfig = {
  ...Table,
  parseBlock: [
    {
      ...tableBlock!,
      leaf(context, leaf) {
        const parser = tableBlock!.leaf!(context, leaf);
        if (!parser) return null;
        const readLine = parser.nextLine.bind(parser);
        let lines = 0;
        parser.nextLine = (...line) => {
          lines += 1;
          return lines <= MAX_PARSED_ROWS && readLine(...line);
        };
        return parser;
      },
    },
  ],
};
