import { useShallow } from 'zustand/react/shallow'
import { type ArrowLayer, isPin, layersIn, type PinLayer, type ShotLayer } from '../marks/layers.ts'
import { BADGE_D, BADGE_FILL, badgeCenter, DEFAULT_STROKE, MASK_FILL } from '../marks/paint.ts'
import { useShot } from './store.ts'

const UNSCALED = { sx: 1, sy: 1 }
const ARROW_HEAD = 'shot-arrow-head'

/** The marks while they are edited; the picture gets them once, at its export. */
export function MarksPreview() {
  const { sel, marks } = useShot(useShallow(({ sel, layers }) => ({ sel, marks: layers })))
  if (!sel || marks.length === 0) return null
  const layers = layersIn(sel, marks)
  const pins = layers.filter(isPin).sort((a, b) => a.n - b.n)
  return (
    <svg className="shot-marks" style={{ left: sel.x, top: sel.y, width: sel.w, height: sel.h }} aria-hidden="true">
      <marker id={ARROW_HEAD} viewBox="0 0 7 7" markerWidth="7" markerHeight="7" refX="6" refY="3.5" orient="auto">
        <path d="M0 0 7 3.5 0 7z" fill={DEFAULT_STROKE} />
      </marker>
      {layers.map((layer) => (
        <Mark key={layer.id} layer={layer} />
      ))}
      {pins.map((pin) => (
        <Badge key={pin.id} pin={pin} width={sel.w} height={sel.h} />
      ))}
    </svg>
  )
}

function Mark({ layer }: { layer: ShotLayer }) {
  if (layer.kind === 'arrow') return <Arrow {...layer} />
  if (layer.kind !== 'rect' && layer.kind !== 'mask') return null
  const { x, y, w: width, h: height } = layer
  const box = { x, y, width, height }
  if (layer.kind === 'rect') return <rect {...box} fill="none" stroke={DEFAULT_STROKE} strokeWidth={2} />
  // Never blurred: that can be read back, and looks readable to an agent.
  return <rect {...box} fill={MASK_FILL} stroke="#ffffff" strokeOpacity={0.25} />
}

const Arrow = ({ from, to }: ArrowLayer) => (
  <line
    x1={from.x}
    y1={from.y}
    x2={to.x}
    y2={to.y}
    stroke={DEFAULT_STROKE}
    strokeWidth={2.5}
    strokeLinecap="round"
    markerEnd={`url(#${ARROW_HEAD})`}
  />
)

function Badge({ pin, width, height }: { pin: PinLayer; width: number; height: number }) {
  const { x, y, leadTo } = badgeCenter(pin, UNSCALED, width, height)
  return (
    <g>
      {leadTo && <line x1={x} y1={y} x2={leadTo.x} y2={leadTo.y} stroke={BADGE_FILL} strokeOpacity={0.8} />}
      <circle cx={x} cy={y} r={BADGE_D / 2} fill={BADGE_FILL} stroke="#ffffff" strokeWidth={2} />
      <text x={x} y={y} fill="#ffffff" fontWeight={700} fontSize={17} textAnchor="middle" dominantBaseline="central">
        {pin.n}
      </text>
    </g>
  )
}
