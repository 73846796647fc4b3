import type { WebScript } from '../../web-types.ts'
import { createFinder, watchPointer } from './frame.in-page.ts'

export const SURFACE_WORLD = 'yelto-surface'

/** Leaves `tools` and `finder` in its world. */
export const SURFACE_SCRIPT: WebScript = {
  world: SURFACE_WORLD,
  source: `var tools = (${watchPointer})(), finder = (${createFinder})()`,
}

export const callOf = (target: string, ...args: unknown[]): string =>
  `${target}(${args.map((argument) => JSON.stringify(argument) ?? 'undefined')})`
