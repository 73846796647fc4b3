import { isMacPlatform } from '#pages/kit/system'
import type { Box, Scale } from '#shared/screenshots'
import type { ReadText } from './auto-masks.ts'
import { layersToFrame, ownMasks, type ShotLayer } from './layers.ts'
import { shownText } from './shown-text.ts'

/** What is known of an exported screenshot. Places are in pixels of the picture. */
export interface ShotDoc {
  v: 1
  id: string
  createdAt: number
  source: {
    kind: 'region'
    displayId?: number
    element?: { name?: string; selector?: string; sourceFile?: string }
    url?: string
    windowTitle?: string
  }
  layers: ShotLayer[]
  ocr?: { engine: 'vision-ocr' | 'win-ocr'; lang?: string; blocks: (Box & { text: string })[] }
  export: {
    /** Empty when no file was written. */
    path: string
    width: number
    height: number
    scaleFactor?: number
    sourceWidth?: number
    sourceHeight?: number
    tiles?: readonly unknown[]
  }
  context?: { root?: string; branch?: string; paneTitle?: string; workspaceName?: string }
  note?: string
}

interface Export {
  path: string
  width: number
  height: number
  displayId: number
  layers: readonly ShotLayer[]
  ocr: ReadText | undefined
  scale: Scale
}

export function buildDoc({ path, width, height, displayId, layers, ocr, scale }: Export): ShotDoc {
  const { sx, sy } = scale
  const createdAt = Date.now()
  // Those that were placed over secrets stand beside the words that they are meant for, by a few pixels.
  const drawn = ownMasks(layers)
  return {
    v: 1,
    id: `s${createdAt.toString(36)}`,
    createdAt,
    source: { kind: 'region', displayId },
    layers: layersToFrame(layers, scale),
    ...(ocr && {
      ocr: {
        // The two make different mistakes.
        engine: isMacPlatform() ? 'vision-ocr' : 'win-ocr',
        ...(ocr.lang && { lang: ocr.lang }),
        // Secrets also when the user took their masks off the picture: a text is copied and searched more easily.
        blocks: ocr.blocks.map((line) => ({
          text: shownText(line, drawn),
          x: Math.round(line.x * sx),
          y: Math.round(line.y * sy),
          w: Math.round(line.w * sx),
          h: Math.round(line.h * sy),
        })),
      },
    }),
    export: { path, width, height, scaleFactor: sx },
  }
}
