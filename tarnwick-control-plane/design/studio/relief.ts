/** A picture as a 3D model: a plate on which bright parts stand out. In the binary form of glTF. */
import { openPicture, sizeOf } from "../../shared/pictures.ts";

/** Points along the longer side. */
const POINTS = 220;
/**
 * In pixels, for the longer side; smaller pictures keep their size.
 */
const TEXTURE_SIDE = 1536;
/** Of the longer side. */
const HEIGHT = 0.09;

/**
 * Brightness on a grid of points becomes height, and the picture itself is laid over it as the
 * texture. Both start from the picture on white, so transparent parts stand as high as white ones.
 */
export async function makeRelief(bytes: Uint8Array): Promise<Buffer> {
  const size = await sizeOf(bytes);
  // For 1000 × 600 pixels the scale is 0.219, which gives 220 columns and 131 + 1 = 132 rows.
  const scale = (POINTS - 1) / Math.max(size.width, size.height);
  // A very narrow picture still needs two points each way: with one there would be no cell, and
  // `columns - 1` below would divide by zero.
  const columns = Math.max(2, Math.round(size.width * scale) + 1);
  const rows = Math.max(2, Math.round(size.height * scale) + 1);
  const flat = () => openPicture(bytes).flatten({ background: "#ffffff" });
  // "fill" gives exactly `columns` × `rows` points, and raw "b-w" gives one byte for each.
  // `heightAt` relies on both to find its byte.
  const [heights, texture] = await Promise.all([
    flat().resize(columns, rows, { fit: "fill" }).grayscale().blur(1.5).toColorspace("b-w").raw().toBuffer(),
    flat().resize(TEXTURE_SIDE, TEXTURE_SIDE, { fit: "inside", withoutEnlargement: true }).jpeg().toBuffer(),
  ]);

  // Points outside the grid take the height of the nearest edge, so the slopes at the border need
  // no case of their own.
  const heightAt = (column: number, row: number) => {
    const x = Math.min(columns - 1, Math.max(0, column));
    const y = Math.min(rows - 1, Math.max(0, row));
    return ((heights[y * columns + x] ?? 0) / 255) * HEIGHT;
  };
  // The longer side is one unit long in the model.
  const step = 1 / (POINTS - 1);
  const count = columns * rows;
  const positions = new Float32Array(count * 3);
  const normals = new Float32Array(count * 3);
  const places = new Float32Array(count * 2);
  const corners = new Uint32Array((columns - 1) * (rows - 1) * 6);
  let corner = 0;
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      const at = row * columns + column;
      // The plate is centered on the origin. Rows count downwards while y points up, hence the
      // reversed order for y.
      positions.set(
        [(column - (columns - 1) / 2) * step, ((rows - 1) / 2 - row) * step, heightAt(column, row)],
        at * 3,
      );
      // The slope is taken between the neighbors on both sides, two steps apart. On an even area
      // both are 0 and the normal is (0, 0, 1), straight out of the plate.
      const slopeX = heightAt(column - 1, row) - heightAt(column + 1, row);
      const slopeY = heightAt(column, row + 1) - heightAt(column, row - 1);
      const length = Math.hypot(slopeX, slopeY, 2 * step);
      normals.set([slopeX / length, slopeY / length, (2 * step) / length], at * 3);
      places.set([column / (columns - 1), row / (rows - 1)], at * 2);
      // The last row and column have points but begin no cell.
      if (row === rows - 1 || column === columns - 1) continue;
      const below = at + columns;
      // Two triangles for each cell, both counter-clockwise as seen from the front, which glTF
      // takes as the outer side.
      corners.set([at, below, at + 1, at + 1, below, below + 1], corner);
      corner += 6;
    }
  }
  // `packGltf` refers to these lists by position, 0 to 3, and to the texture as 4, so the order
  // must stay.
  return packGltf(
    [positions, normals, places, corners].map((list) => Buffer.from(list.buffer)),
    texture,
    { count, corners: corners.length, half: [((columns - 1) / 2) * step, ((rows - 1) / 2) * step] },
  );
}

const FLOAT = 5126;
const UNSIGNED_INT = 5125;

function packGltf(
  lists: Buffer[],
  texture: Buffer,
  { count, corners, half: [x, y] }: { count: number; corners: number; half: [number, number] },
): Buffer {
  // The lists consist of four-byte numbers, so each begins at a multiple of four. The texture may
  // have any length and therefore comes last.
  let byteOffset = 0;
  const bufferViews = [...lists, texture].map(({ length: byteLength }) => {
    const view = { buffer: 0, byteOffset, byteLength };
    byteOffset += byteLength;
    return view;
  });
  const floats = (bufferView: number, type: string) => ({ bufferView, componentType: FLOAT, count, type });
  const content = {
    asset: { version: "2.0", generator: "Tarnwick" },
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [
      { primitives: [{ attributes: { POSITION: 0, NORMAL: 1, TEXCOORD_0: 2 }, indices: 3, material: 0 }] },
    ],
    materials: [
      {
        doubleSided: true,
        pbrMetallicRoughness: { baseColorTexture: { index: 0 }, metallicFactor: 0, roughnessFactor: 0.7 },
      },
    ],
    textures: [{ source: 0 }],
    images: [{ bufferView: 4, mimeType: "image/jpeg" }],
    accessors: [
      { ...floats(0, "VEC3"), min: [-x, -y, 0], max: [x, y, HEIGHT] },
      floats(1, "VEC3"),
      floats(2, "VEC2"),
      { bufferView: 3, componentType: UNSIGNED_INT, count: corners, type: "SCALAR" },
    ],
    bufferViews,
    buffers: [{ byteLength: byteOffset }],
  };
  const chunks = [
    chunk("JSON", Buffer.from(JSON.stringify(content)), " "),
    chunk("BIN\0", Buffer.concat([...lists, texture]), "\0"),
  ];
  const head = Buffer.alloc(12);
  head.write("glTF");
  head.writeUInt32LE(2, 4);
  // The total counts these 12 bytes as well as the chunks with their heads and padding.
  head.writeUInt32LE(
    chunks.reduce((sum, { length }) => sum + length, head.length),
    8,
  );
  return Buffer.concat([head, ...chunks]);
}

/** Each begins at a multiple of four bytes. */
function chunk(type: string, content: Buffer, filling: string): Buffer {
  // For 10 bytes this gives 2, for 12 it gives 0. JSON is filled with spaces, so that it still
  // parses.
  const padding = Buffer.alloc(-content.length & 3, filling);
  const head = Buffer.alloc(8);
  // The length includes the padding but not these eight bytes.
  head.writeUInt32LE(content.length + padding.length);
  head.write(type, 4);
  return Buffer.concat([head, content, padding]);
}
