import { placesOf } from "../media";

export const WECHAT_ADDRESS = "https://ilinkai.weixin.qq.com";
const MEDIA_ADDRESS = "https://novac2c.cdn.weixin.qq.com/c2c";
const DOMAINS = ["weixin.qq.com", "wechat.com", "qpic.cn", "qlogo.cn"];

/** Where WeChat is. Another address than its own only serves who tries this out, and does all of it then. */
export function weChatPlaces(address: string) {
  const isPlace = placesOf(address, DOMAINS);
  return {
    mediaAddress: address === WECHAT_ADDRESS ? MEDIA_ADDRESS : `${address}/c2c`,
    isOurs(place: string | URL): boolean {
      const url = URL.parse(String(place));
      return url !== null && !DOMAINS.includes(url.hostname) && isPlace(url);
    },
  };
}
