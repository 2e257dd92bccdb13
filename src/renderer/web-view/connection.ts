import { viewPath, viewProtocol, type ViewAction, type ViewNews } from "@riziro/shared/web-view";
import { followDensity } from "../lib/follow-density";

export type Send = (action: ViewAction) => void;

/** The window's end of the line to the page: draws its pictures and tells where they are seen. */
export function connectView(
  ticket: string,
  canvas: HTMLCanvasElement,
  isShown: boolean,
  onNews: (news: ViewNews) => void,
) {
  const socket = new WebSocket(`ws://${location.host}${viewPath}`, [viewProtocol, ticket]);
  socket.binaryType = "blob";
  const send: Send = (action) => {
    if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(action));
  };

  const frame = canvas.parentElement!;
  const place = () => {
    const { clientWidth: width, clientHeight: height } = frame;
    // Pictures have whole points of the screen. Were they drawn into less than these, their text would be blurred.
    const whole = (length: number) => `${Math.ceil(length * devicePixelRatio) / devicePixelRatio}px`;
    Object.assign(canvas.style, { width: whole(width), height: whole(height) });
    send({
      kind: "place",
      width,
      height,
      density: devicePixelRatio,
      screenWidth: screen.width,
      screenHeight: screen.height,
      isShown: isShown && width > 0 && height > 0,
    });
  };
  const sizes = new ResizeObserver(place);
  const stopFollowing = followDensity(place);

  socket.onopen = () => {
    sizes.observe(frame);
    place();
  };

  let arrived = 0;
  let drawn = 0;
  async function draw(data: Blob): Promise<void> {
    const number = ++arrived;
    const picture = await createImageBitmap(data).catch(() => undefined); // there was no memory for it
    // Several are read at the same time, and a later one may be ready first.
    if (picture && number > drawn) {
      drawn = number;
      if (canvas.width !== picture.width) canvas.width = picture.width;
      if (canvas.height !== picture.height) canvas.height = picture.height;
      canvas.getContext("bitmaprenderer")!.transferFromImageBitmap(picture);
    }
    send({ kind: "drawn" });
  }
  socket.onmessage = ({ data }: MessageEvent<string | Blob>) => {
    if (typeof data === "string") onNews(JSON.parse(data) as ViewNews);
    else void draw(data);
  };

  return {
    send,
    end() {
      sizes.disconnect();
      stopFollowing();
      socket.close();
    },
  };
}
