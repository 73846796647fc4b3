import {
  type PointerEvent,
  type Ref,
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { FIRST_VIEW, type Point, panned, type Size, shownView, turned, type View, wheelFactor, zoomed } from './view.ts'

/** For a vector image without a size of its own. */
const DEFAULT_SIDE = 512
/** A click moves the pointer a little too. */
const DRAG_FROM_PX = 3
/** From this scale on single pixels are drawn as sharp squares. */
const SHARP_FROM = 3

export interface ImageInfo extends Size {
  scale: number
  fitted: boolean
}

export interface ImageStageHandle {
  zoomBy(factor: number): void
  fit(): void
  actual(): void
  rotate(): void
}

interface ImageStageProps {
  /** Another address needs another stage: give it as the key too. */
  src: string
  alt: string
  onInfo?(info: ImageInfo | undefined): void
  onError(): void
  ref?: Ref<ImageStageHandle>
}

function fromCentre(box: Element, { clientX, clientY }: { clientX: number; clientY: number }): Point {
  const { left, top, width, height } = box.getBoundingClientRect()
  return { x: clientX - left - width / 2, y: clientY - top - height / 2 }
}

export function ImageStage({ src, alt, onInfo, onError, ref }: ImageStageProps) {
  const element = useRef<HTMLDivElement>(null)
  const [box, setBox] = useState<Size>({ width: 0, height: 0 })
  const [natural, setNatural] = useState<Size>()
  const [stored, setView] = useState(FIRST_VIEW)
  const [dragging, setDragging] = useState(false)
  /** Where the pressed pointer last counted. */
  const held = useRef<Point & { id: number }>(undefined)
  const { scale, x, y, rot, fitted } = shownView(stored, natural, box)
  const change = useCallback(
    (how: (shown: View) => View) => setView((view) => how(shownView(view, natural, box))),
    [natural, box],
  )

  useImperativeHandle(ref, () => ({
    zoomBy: (factor) => change((view) => zoomed(view, factor)),
    fit: () => change((view) => ({ ...view, fitted: true })),
    actual: () => change((view) => ({ ...FIRST_VIEW, rot: view.rot, fitted: false })),
    rotate: () => change((view) => ({ ...FIRST_VIEW, rot: (view.rot + 90) % 360 })),
  }))

  useLayoutEffect(() => {
    const stage = element.current!
    const measure = () => setBox({ width: stage.clientWidth, height: stage.clientHeight })
    const observer = new ResizeObserver(measure)
    observer.observe(stage)
    measure()
    return () => observer.disconnect()
  }, [])

  // React's own wheel listener is passive, and cannot keep the page from scrolling.
  useEffect(() => {
    const stage = element.current!
    const onWheel = (event: WheelEvent) => {
      event.preventDefault()
      const point = fromCentre(stage, event)
      change((view) => zoomed(view, wheelFactor(event.deltaY), point))
    }
    stage.addEventListener('wheel', onWheel, { passive: false })
    return () => stage.removeEventListener('wheel', onWheel)
  }, [change])

  useEffect(() => {
    onInfo?.(natural && { ...natural, scale, fitted })
  }, [natural, scale, fitted, onInfo])

  function onPointerDown({ button, pointerId, clientX, clientY, currentTarget }: PointerEvent) {
    if (button !== 0) return
    held.current = { id: pointerId, x: clientX, y: clientY }
    currentTarget.setPointerCapture(pointerId)
  }

  function onPointerMove({ pointerId, clientX, clientY }: PointerEvent) {
    if (held.current?.id !== pointerId) return
    const by = { x: clientX - held.current.x, y: clientY - held.current.y }
    if (!dragging && Math.abs(by.x) + Math.abs(by.y) < DRAG_FROM_PX) return
    held.current = { id: pointerId, x: clientX, y: clientY }
    setDragging(true)
    change((view) => panned(view, by))
  }

  function release() {
    held.current = undefined
    setDragging(false)
  }

  const shown = natural && turned(natural, rot)
  const overflows = shown && (shown.width * scale > box.width + 1 || shown.height * scale > box.height + 1)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the media pane has keys for all that the pointer does here
    <div
      ref={element}
      className="image-stage"
      style={{ cursor: dragging ? 'grabbing' : overflows ? 'grab' : undefined }}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={release}
      onPointerCancel={release}
      onDoubleClick={(event) => {
        const point = fromCentre(event.currentTarget, event)
        change((view) => (view.fitted ? zoomed(view, 1 / view.scale, point) : { ...view, fitted: true }))
      }}
    >
      <img
        src={src}
        alt={alt}
        draggable={false}
        style={{
          ...natural,
          visibility: natural ? undefined : 'hidden',
          transform: `translate(-50%, -50%) translate(${x}px, ${y}px) rotate(${rot}deg) scale(${scale})`,
          imageRendering: scale >= SHARP_FROM ? 'pixelated' : undefined,
        }}
        onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
          setNatural({ width: naturalWidth || DEFAULT_SIDE, height: naturalHeight || DEFAULT_SIDE })
        }
        onError={onError}
      />
    </div>
  )
}
