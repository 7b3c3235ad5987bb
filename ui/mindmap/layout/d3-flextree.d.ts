declare module "d3-flextree" {
  /** A node with its place: `x` is the middle of its breadth, `y` where its depth begins. */
  export interface FlextreeNode<Data> {
    readonly data: Data;
    readonly x: number;
    readonly y: number;
    each(visit: (node: FlextreeNode<Data>) => void): this;
  }

  export interface FlextreeLayout<Data> {
    (tree: FlextreeNode<Data>): FlextreeNode<Data>;
    hierarchy(data: Data): FlextreeNode<Data>;
  }

  export function flextree<Data>(options: {
    readonly children: (data: Data) => readonly Data[];
    /** Breadth and depth. */
    readonly nodeSize: (node: FlextreeNode<Data>) => readonly [number, number];
    readonly spacing: number;
  }): FlextreeLayout<Data>;
}
