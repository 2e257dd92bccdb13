/** Codes for a phone's camera, as pictures. */
export async function drawCode(text: string, width: number): Promise<string> {
  const { default: drawing } = await import("qrcode");
  return drawing.toDataURL(text, { width, margin: 2, errorCorrectionLevel: "M" });
}

/** Where a phone gets its program. There is nothing to draw when the makers offer none. */
export async function drawPackageCode(url: string): Promise<{ url: string; dataUrl: string; fileName: string }> {
  const fileName = "Riziro-移动版-android.apk";
  try {
    return { url, dataUrl: url && (await drawCode(url, 320)), fileName };
  } catch (error) {
    console.error("[移动模式] APK 二维码生成失败:", error);
    return { url, dataUrl: "", fileName };
  }
}
