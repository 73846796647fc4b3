/** Runs in a page. */
export function readRenderer(): string | undefined {
  const gl = document.createElement('canvas').getContext('webgl')
  const names = gl?.getExtension('WEBGL_debug_renderer_info')
  const renderer = names ? gl?.getParameter(names.UNMASKED_RENDERER_WEBGL) : undefined
  gl?.getExtension('WEBGL_lose_context')?.loseContext()
  return renderer
}
