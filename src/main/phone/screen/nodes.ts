import { cut, foldSpaces } from '#shared/base'
import type { PhoneNode } from '../driver.ts'

export interface Size {
  w: number
  h: number
}

export type Box = Pick<PhoneNode, 'x' | 'y' | 'w' | 'h'>

/** Long enough to tell two messages apart, short enough for a line. */
const MAX_LABEL = 80
const MAX_ID = 60

/** As an agent reads it. Elements keep their texts whole: what stands behind the cut is searched and compared too. */
export const clip = (text: string): string => cut(foldSpaces(text), MAX_LABEL).toWellFormed()

export const oneLine = (text: string): string => foldSpaces(text).toWellFormed()

export const clipId = (id: string): string => id.slice(0, MAX_ID).toWellFormed()

const toTenth = (value: number) => Math.round(value * 10) / 10

export const center = ({ x, y, w, h }: Box) => ({ x: toTenth(x + w / 2), y: toTenth(y + h / 2) })

/** The roles of fields that are typed into. */
export const TYPED: ReadonlySet<string> = new Set(['field', 'search', 'secure'])

/** Flags come as values, numbers or texts. */
export const isTrue = (value: unknown): boolean => value === true || value === 1 || value === '1' || value === 'true'
