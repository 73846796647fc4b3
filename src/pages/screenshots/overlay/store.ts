import { create } from 'zustand'
import type { Box, Point, Scale, ShotArm, ShotFrame, ShotTarget } from '#shared/screenshots'
import type { FoundSecrets, ReadText } from '../marks/auto-masks.ts'
import type { ShotLayer } from '../marks/layers.ts'
import { shifted, type Zone } from '../selection.ts'

export type Tool = 'select' | 'pin' | 'arrow' | 'rect' | 'mask'

/** Everything that ends with a session. Places are logical pixels of this overlay's display. */
interface SessionState {
  frame: ShotFrame | undefined
  sel: Box | undefined
  /** The selection was made on another display, whose overlay has its marks and its toolbar. */
  mirrored: boolean
  hover: Zone | undefined
  dragging: boolean
  tool: Tool
  layers: readonly ShotLayer[]
  /** The pin whose note is being written. */
  editingPin: string | undefined
  /** Asked for when the picker first opens. */
  targets: readonly ShotTarget[] | undefined
  pickerOpen: boolean
  status: string | undefined
  ocr: ReadText | undefined
  ocrError: string
  secrets: FoundSecrets | undefined
  /** The user has seen the masks that were placed for him. */
  secretsAck: boolean
  busy: boolean
  /** What the user has chosen is on its way: only the end of the session keeps it back. */
  packing: boolean
}

export interface ShotState extends SessionState {
  arm: ShotArm | undefined
  /** The last session that the user has left. */
  cancelled: string | undefined
}

const FRESH: SessionState = {
  frame: undefined,
  sel: undefined,
  mirrored: false,
  hover: undefined,
  dragging: false,
  tool: 'select',
  layers: [],
  editingPin: undefined,
  targets: undefined,
  pickerOpen: false,
  status: undefined,
  ocr: undefined,
  ocrError: '',
  secrets: undefined,
  secretsAck: true,
  busy: false,
  packing: false,
}

export const useShot = create<ShotState>()(() => ({ arm: undefined, cancelled: undefined, ...FRESH }))

export const getShot = useShot.getState
export const setShot = useShot.setState

/** Another session begins, or none is left. */
export const resetSession = (arm?: ShotArm): void => setShot({ arm, ...FRESH })

/** The overlay's own display. */
export const boundsOf = ({ arm }: Pick<ShotState, 'arm'>): Box => ({
  x: 0,
  y: 0,
  w: arm?.bounds.w ?? innerWidth,
  h: arm?.bounds.h ?? innerHeight,
})

export const scaleOf = ({ arm, frame }: Pick<ShotState, 'arm' | 'frame'>): Scale =>
  frame ? { sx: frame.sx, sy: frame.sy } : (arm?.scale ?? { sx: 1, sy: 1 })

const origin = (): Point => getShot().arm?.bounds ?? { x: 0, y: 0 }

/** To the coordinates of the whole desktop. */
export const toDesktop = (box: Box): Box => shifted(box, origin(), 1)
export const fromDesktop = (box: Box): Box => shifted(box, origin(), -1)
