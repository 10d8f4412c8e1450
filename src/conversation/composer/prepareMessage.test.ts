// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { makeThumbnail } from "../../services/images.ts";
import { attachAgain } from "./prepareMessage.ts";

test("a message that goes out again has its images in full size, or as small as they were kept", async () => {
  // jsdom neither decodes images nor draws on a canvas, so the image, the drawing context and the
  // encoded result are all stubbed.
  vi.stubGlobal(
    "Image",
    class {
      naturalWidth = 900;
      naturalHeight = 900;
      decode = async () => undefined;
    },
  );
  vi.spyOn(HTMLCanvasElement.prototype, "getContext").mockReturnValue({ drawImage() {} } as never);
  // Its data differs from that of the original, which lets the assertions tell which of the two
  // was sent.
  vi.spyOn(HTMLCanvasElement.prototype, "toDataURL").mockReturnValue("data:image/webp;base64,c21hbGw=");
  const dataUrl = "data:image/png;base64,ZnVsbA==";
  const preview = await makeThumbnail({
    id: "1",
    name: "a",
    mediaType: "image/png",
    data: "ZnVsbA==",
    dataUrl,
  });
  const sent = async (text: string, shown = preview) => (await attachAgain(text, [shown], "auto")).images;
  // The very object that makeThumbnail returned still leads to the full-size data; the spread copy
  // below doesn't, and the small image goes out instead.
  expect(await sent("Look")).toEqual([{ media_type: "image/png", data: "ZnVsbA==" }]);
  // As after a restart.
  expect(await sent("Look", { ...preview })).toEqual([{ media_type: "image/webp", data: "c21hbGw=" }]);
  // The closing tag shows that the images are described in the text already, so none are returned
  // for the model.
  expect(await sent('Look\n\n<attached_images count="1">\nA cat\n</attached_images>')).toBeUndefined();
  const undescribed = 'Look\n\n<attached_images count="1" note="The user attached 1 image(s), but …" />';
  expect(await attachAgain(undescribed, [preview], "auto")).toMatchObject({
    text: "Look",
    images: [{ media_type: "image/png" }],
  });
});
