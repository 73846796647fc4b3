import type { AgentFace, FaceEyes, FaceShape } from '#shared/team/teammates'

export const SHAPE_TITLES: Record<FaceShape, string> = {
  round: 'Круг',
  square: 'Квадрат',
  blob: 'Капля',
  diamond: 'Ромб',
  hex: 'Шестиугольник',
  pill: 'Пилюля',
}

export const EYES_TITLES: Record<FaceEyes, string> = {
  dots: 'Точки',
  happy: 'Довольные',
  focus: 'Сосредоточенные',
  wide: 'Широкие',
  wink: 'Подмигивает',
  sleepy: 'Сонные',
}

export const FACE_COLORS = [
  '#5c8fff',
  '#2ec4a6',
  '#f0bc5c',
  '#b092e3',
  '#ff7a59',
  '#7656d8',
  '#4ade80',
  '#e8c87a',
] as const

export const DEFAULT_FACE: AgentFace = { shape: 'round', color: FACE_COLORS[0], eyes: 'dots' }
