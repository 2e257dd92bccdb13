/** A code for a phone's camera, as an image address. Blank when it cannot be drawn. */
export async function drawCode(text: string): Promise<string> {
  try {
    const { default: codes } = await import("qrcode");
    return await codes.toDataURL(text, { width: 280, margin: 2, errorCorrectionLevel: "M" });
  } catch (error) {
    console.warn("[Bridge] 二维码生成失败:", error);
    return "";
  }
}
