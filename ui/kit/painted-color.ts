let pixel: CanvasRenderingContext2D | null = null;

/**
 * Red, green and blue, each from 0 to 255, of any colour that style sheets know, as it looks on a ground. What is no
 * colour leaves the ground as it is. Null where nothing can be drawn.
 */
export function paintedColor(color: string, ground: string): [red: number, green: number, blue: number] | null {
  pixel ??= Object.assign(document.createElement("canvas"), { width: 1, height: 1 }).getContext("2d", {
    willReadFrequently: true,
  });
  if (!pixel) return null;
  // White shows through a ground that is none.
  for (const layer of ["#fff", ground, color]) {
    pixel.fillStyle = layer;
    pixel.fillRect(0, 0, 1, 1);
  }
  const [red = 0, green = 0, blue = 0] = pixel.getImageData(0, 0, 1, 1).data;
  return [red, green, blue];
}
