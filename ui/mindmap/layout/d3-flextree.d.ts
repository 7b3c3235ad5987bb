declare module "d3-flextree" {
  /** A node of any make; the layout writes where it stands. */
  export interface FlextreeNode {
    readonly children: readonly FlextreeNode[];
    /** The middle of its breadth. */
    x: number;
    /** Where its depth begins: the sum of the depths above it. */
    y: number;
  }

  export function flextree<Node extends FlextreeNode>(options: {
    /** Breadth and depth. */
    readonly nodeSize: (node: Node) => readonly [number, number];
    readonly spacing: number;
  }): (tree: Node) => Node;
}
