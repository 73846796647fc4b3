import {
  type Form,
  fields,
  flag,
  numberOnly,
  numberOr,
  objectOnly,
  oneOf,
  onlyObjects,
  paneId,
  text,
  textOnly,
  textOrEmpty,
} from '#shared/base'
import type { OcrResult } from './ocr.ts'

// What screenshot overlays and the main process say to each other. Places are logical pixels of the whole desktop,
// unless they are said to be pixels of a picture.

export interface Point {
  x: number
  y: number
}

export interface Box extends Point {
  w: number
  h: number
}

/** Picture pixels for each logical pixel. */
export interface Scale {
  sx: number
  sy: number
}

export type ShotEnd = 'cancel' | 'timeout' | 'commit' | 'displays-changed'

/** A session begins: to the overlay of each display. */
export interface ShotArm {
  sessionId: string
  displayId: number
  bounds: Box
  cursorDip: Point
  mode: ShotMode
  scale: Scale
}

export type ShotMode = 'region'

/** The frozen picture of the overlay's display. */
export interface ShotFrame extends Scale {
  sessionId: string
  displayId: number
  previewDataUrl: string
  physW: number
  physH: number
  /** The picture is almost black: a program keeps its content from being captured. */
  likelyProtected?: true
}

export interface ShotSel {
  sessionId: string
  sel: Box | null
  /** What the user has covered, for the overlay that goes on with the selection. */
  masks: readonly Box[]
}

export interface ShotCursor {
  sessionId: string
  globalDip: Point
}

export interface ShotClose {
  sessionId: string
  reason: ShotEnd
}

/** A part of the frozen screen, as the overlay of one display asks for it. */
export interface ShotRegion {
  sessionId: string
  displayId: number
  sel: Box
}

/** `keep`: a file among the user's pictures. Every other file is deleted a day later. */
export type ShotAction = 'clipboard' | 'file' | 'both' | 'keep'

export interface ShotOrder extends ShotRegion {
  action: ShotAction
  /** Goes to the clipboard with the picture. */
  clipboardText?: string
  /** The picture with its marks; without it the region is cut from the frozen screen. */
  pngBase64?: string
}

export interface ShotFile {
  width: number
  height: number
  protected?: true
  path?: string
  bytes?: number
}

export interface ShotCrop {
  dataUrl: string
  width: number
  height: number
}

export interface ShotText extends Omit<OcrResult, 'ms'> {
  width: number
  height: number
}

export interface ShotHotkey {
  accel: string
  registered: boolean
  /** This desktop gives no program keys of the whole system. */
  unavailable?: true
}

/** A pane with an agent program that can take a screenshot. */
export interface ShotTarget {
  id: string
  title: string
  agent: string
  workspaceId: string
  workspaceName: string
  root: string
  /** The pane's agent waits for the user's answer, and takes nothing else before. */
  waits: boolean
}

export interface ShotTargets {
  activeWorkspaceId: string | null
  activePaneId: string | null
  panes: ShotTarget[]
}

const finite: Form<number> = (value) => numberOnly(value) ?? 0

const filledBox = fields<Box>({ x: finite, y: finite, w: finite, h: finite })
const boxOrNull: Form<Box | null> = (value) => (objectOnly(value) ? filledBox(value) : null)

export const shotMode = oneOf<'region', 'region'>(['region'], 'region')
export const shotSession = fields<{ sessionId: string }>({ sessionId: textOrEmpty })
export const shotSelection = fields<ShotSel>({
  sessionId: textOrEmpty,
  sel: boxOrNull,
  masks: (value) => onlyObjects(value).map(filledBox),
})
export const shotDragging = fields<{ sessionId: string; dragging: boolean }>({
  sessionId: textOrEmpty,
  dragging: flag,
})
export const shotDrawn = fields<{ sessionId: string; displayId: number }>({
  sessionId: textOrEmpty,
  displayId: finite,
})
export const shotPeek = fields<{ displayId: number; px: number; py: number; r?: number }>({
  displayId: finite,
  px: finite,
  py: finite,
  r: numberOr(16),
})

const region = { sessionId: textOrEmpty, displayId: finite, sel: filledBox }
export const shotRegion = fields<ShotRegion>(region)
export const shotOrder = fields<ShotOrder>({
  ...region,
  action: oneOf(['clipboard', 'file', 'both', 'keep'], 'clipboard'),
  clipboardText: textOnly,
  pngBase64: textOnly,
})
export const shotPrompt = fields<{ paneId: string; text: string; waitReady?: boolean }>({
  paneId,
  text,
  waitReady: (value) => (value === false ? false : undefined),
})
