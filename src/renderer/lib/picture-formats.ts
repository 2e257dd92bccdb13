/** Takes what the browser can show; throws for anything else. */
export async function toPng(picture: ImageBitmapSource): Promise<Blob> {
  const bitmap = await createImageBitmap(picture);
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
  canvas.getContext("2d")!.drawImage(bitmap, 0, 0);
  bitmap.close();
  return canvas.convertToBlob();
}

/** In pixels and in bytes. Some providers refuse a picture beyond that, and with it every later question of its chat. */
const LONGEST_SIDE = 8000;
const LARGEST_PICTURE = 3_700_000;

/** As it is, or as a JPEG that every provider takes. Throws for what the browser cannot show. */
export async function withinLimits(picture: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(picture);
  const { width, height } = bitmap;
  let scale = Math.min(1, LONGEST_SIDE / Math.max(width, height));
  let result = picture;
  while (scale < 1 || result.size > LARGEST_PICTURE) {
    const canvas = new OffscreenCanvas(Math.ceil(width * scale), Math.ceil(height * scale));
    const context = canvas.getContext("2d")!;
    context.fillStyle = "white";
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
    result = await canvas.convertToBlob({ type: "image/jpeg", quality: 0.9 });
    if (result.size <= LARGEST_PICTURE) break;
    scale *= Math.sqrt(LARGEST_PICTURE / result.size) * 0.95;
  }
  bitmap.close();
  return result;
}
