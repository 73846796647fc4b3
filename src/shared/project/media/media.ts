import type { Result } from '#shared/base'

export interface SoundItem {
  id: string
  name: string
}

export interface BackgroundItem {
  id: string
  name: string
  w?: number
  h?: number
}

export type PictureAnswer = Result<{ dataUrl: string; w?: number; h?: number }>
