import { IMAGE_LAYER_CLASS } from '../support/widget-inside.ts'

let patched = false

/** A desynchronised canvas is opaque on some systems and would hide the text below the pictures. */
export function imageLayerContextAttrs(attributes: unknown): unknown {
  const desynchronized = typeof attributes === 'object' && attributes !== null && 'desynchronized' in attributes
  return desynchronized && attributes.desynchronized
    ? { ...attributes, desynchronized: false, alpha: true }
    : attributes
}

/** For every terminal of the page at once: the layer asks for its context itself. */
export function keepImageLayerTransparent(): void {
  if (patched || typeof HTMLCanvasElement === 'undefined') return
  patched = true
  const { prototype } = HTMLCanvasElement
  const getContext: (this: HTMLCanvasElement, kind: string, attributes?: unknown) => unknown = prototype.getContext
  Object.assign(prototype, {
    getContext(this: HTMLCanvasElement, kind: string, attributes?: unknown) {
      const isLayer = kind === '2d' && this.classList.contains(IMAGE_LAYER_CLASS)
      return getContext.call(this, kind, isLayer ? imageLayerContextAttrs(attributes) : attributes)
    },
  })
}
