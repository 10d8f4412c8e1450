/** Boards, flows and what the studio makes, as the design page and the control plane exchange them. */

export const LAYER_TYPES = ["rect", "ellipse", "text", "image", "line", "frame"] as const;
export type LayerType = (typeof LAYER_TYPES)[number];

export interface FrameLayout {
  dir: "row" | "column";
  gap: number;
  pad: number;
  align: "start" | "center" | "end";
  /** The frame is as large as its content. */
  hug: boolean;
}

/** Optional fields are absent rather than null: instances copy what their master has. */
export interface BoardLayer {
  id: string;
  type: LayerType;
  x: number;
  y: number;
  /** Of a line: the way from its start to its end, which may go back. */
  w: number;
  h: number;
  name?: string;
  rotation?: number;
  opacity?: number;
  fill?: string;
  stroke?: string;
  stroke_width?: number;
  radius?: number;
  text?: string;
  font_size?: number;
  font_family?: string;
  font_weight?: string;
  italic?: boolean;
  line_height?: number;
  align?: "left" | "center" | "right";
  file_id?: string;
  hidden?: boolean;
  locked?: boolean;
  group?: string;
  /** The frame that it lies in. */
  parent?: string;
  layout?: FrameLayout;
  /** The frame is a master under this name. */
  component?: string;
  /** The master that this is an instance of. */
  instance_of?: string;
  /** The layer inside the master that this one follows. */
  ref?: string;
}

export type Visibility = "private" | "workspace";

export interface Board {
  id: string;
  title: string;
  width: number;
  height: number;
  background: string;
  /** Layers, the lowest first. */
  nodes: BoardLayer[];
  version: number;
  visibility: Visibility;
  is_template: boolean;
  /** Decides who may open it. Missing from earlier control planes. */
  is_own?: boolean;
  /** Which changes of the live editors are in it. */
  heard?: object;
}

export type BoardSummary = Pick<Board, "id" | "title" | "width" | "height" | "visibility"> & {
  layers: number;
};
export interface BoardTemplate extends Pick<Board, "id" | "width" | "height"> {
  name: string;
  /** What a new board of it looks like. */
  drawn?: Pick<Board, "background" | "nodes">;
}

export interface FlowNode {
  id: string;
  /** "image_input", "prompt", "output" or the id of a studio tool. */
  type: string;
  x: number;
  y: number;
  data: {
    text?: string;
    label?: string;
    asset_id?: string;
    model?: string;
    aspect?: string;
    params?: Record<string, unknown>;
  };
}

export interface FlowEdge {
  from: string;
  to: string;
  slot: number;
}

export interface FlowGraph {
  nodes: FlowNode[];
  edges: FlowEdge[];
}

export interface Flow {
  id: string;
  name: string;
  graph: FlowGraph;
  /** Others run it by a form instead of its nodes. */
  is_app: boolean;
  visibility: Visibility;
  /** Of the one who asks: only they decide who may open it. */
  is_own?: boolean;
  /** Which changes of the live editors are in it. */
  heard?: object;
}

export const ASSET_LICENSES = ["internal", "commercial", "editorial", "restricted"] as const;

export interface DesignAsset {
  id: string;
  kind?: "image" | "video" | "audio" | "model3d";
  prompt: string;
  file_id: string;
  /** Of the file's check. */
  status: string;
  tool: string;
  model: string;
  served_by: string;
  /** What it was made from. */
  parent_id: string | null;
  license: (typeof ASSET_LICENSES)[number];
  visibility: Visibility;
  /** "<width>x<height>" */
  size: string;
  /** Of the one who asks: only they decide about it. */
  is_own?: boolean;
}

export interface BrandKit {
  id: string;
  name: string;
  /** The first is dark and for text, the second the accent. */
  colors: string[];
  fonts: string[];
  voice: string;
  is_default: boolean;
}

export interface StudioTool {
  id: string;
  label: string;
  summary: string;
  group: "create" | "edit" | "finish" | "motion" | "audio" | "3d";
  /** The least and the most that it takes. */
  images: [number, number];
  needs_text: boolean;
  mask: boolean;
  price: number | null;
  /** US dollars for what is read aloud, where a price is set. */
  price_per_character?: number;
}

export interface StudioModel {
  id: string;
  label: string;
  price?: number | null;
  price_per_second?: number | null;
  max_seconds?: number | null;
  edits?: boolean;
}

export interface StudioCatalog {
  tools: StudioTool[];
  image_models: StudioModel[];
  video_models: StudioModel[];
  music_models: StudioModel[];
  models_3d: StudioModel[];
  voices: string[];
  style_presets: string[];
  aspects: string[];
}

export interface StudioRequest {
  tool: string;
  text: string;
  asset_ids: string[];
  /** PNG as a data URL. */
  mask: string | null;
  model: string | null;
  aspect: string;
  n: number;
  params: Record<string, unknown>;
}

/** What takes long goes on as a job. */
export interface StudioReply {
  job?: string;
  assets?: DesignAsset[];
}

export interface StudioJob {
  /** "done", "failed", or anything else while it goes on. */
  status: string;
  asset?: DesignAsset;
  /** All of them, where there are several. */
  assets?: DesignAsset[];
  /** Why it failed. */
  error?: string;
}

export interface BrandIssue {
  /** Of the layer. */
  name: string;
  problem: "font" | "color";
  field?: "fill" | "stroke" | "background";
  value: string;
  suggest: string;
}

export interface BrandCheckResult {
  /** Name of the brand kit. */
  kit: string;
  issues: BrandIssue[];
}
