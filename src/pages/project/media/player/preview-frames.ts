export const PREVIEW_WIDTH = 160
/** A frame this near to the wanted time is as good as the right one. */
const NEAR_S = 0.25

type Copy = Pick<HTMLVideoElement, 'currentTime' | 'duration'>

/** Leads a hidden copy of the video after the pointer: one seek at a time, and the latest wanted time wins. */
export function createPreviewSeeker() {
  let wanted = 0
  let underWay = false

  function request(copy: Copy, time: number): void {
    if (!Number.isFinite(copy.duration)) return
    wanted = Math.min(time, copy.duration)
    if (underWay) return
    underWay = true
    copy.currentTime = wanted
  }

  function arrived(copy: Copy): void {
    underWay = false
    if (Math.abs(wanted - copy.currentTime) > NEAR_S) request(copy, wanted)
  }

  return { request, arrived }
}

export function drawPreview(copy: HTMLVideoElement, canvas: HTMLCanvasElement | null): void {
  if (!canvas || !copy.videoWidth) return
  const height = Math.round((PREVIEW_WIDTH * copy.videoHeight) / copy.videoWidth)
  // Setting the size clears the canvas, also when it is the same.
  if (canvas.height !== height) canvas.height = height
  canvas.getContext('2d')?.drawImage(copy, 0, 0, PREVIEW_WIDTH, height)
}
