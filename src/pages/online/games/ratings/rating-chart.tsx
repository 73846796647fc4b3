import { useEffect, useId, useRef, useState } from 'react'
import { chartShape, FLOOR, fmtDay, HEIGHT, pointAt, type RatingPoint, readoutAt } from './chart-shape.ts'

const FIRST_WIDTH = 560
const LEAST_WIDTH = 200

/** The history of one rating, oldest point first. */
export function RatingChart({ points }: { points: readonly RatingPoint[] }) {
  const box = useRef<HTMLDivElement>(null)
  const [width, setWidth] = useState(FIRST_WIDTH)
  useEffect(() => {
    const sizes = new ResizeObserver(([entry]) => setWidth(Math.max(LEAST_WIDTH, entry!.contentRect.width)))
    if (box.current) sizes.observe(box.current)
    return () => sizes.disconnect()
  }, [])
  return (
    <div ref={box} className="rating-chart">
      {points.length < 2 ? (
        <p>
          <b>{points[0]?.elo ?? '—'}</b>
          Сыграйте ещё партию — появится график
        </p>
      ) : (
        <Drawing points={points} width={width} />
      )}
    </div>
  )
}

function Drawing({ points, width }: { points: readonly RatingPoint[]; width: number }) {
  const [over, setOver] = useState<number>()
  const gradient = useId()
  const { spots, line, area, dots, ticks, values, dates } = chartShape(points, width)
  const lit = over === undefined ? undefined : spots[Math.min(over, spots.length - 1)]
  const last = spots.length - 1
  return (
    <svg
      width={width}
      height={HEIGHT}
      role="img"
      aria-label={`Рейтинг: было ${points[0]!.elo}, сейчас ${points[last]!.elo}`}
      onPointerMove={({ clientX, currentTarget }) =>
        setOver(pointAt(clientX - currentTarget.getBoundingClientRect().left, width, points.length))
      }
      onPointerLeave={() => setOver(undefined)}
    >
      <linearGradient id={gradient} x1="0" y1="0" x2="0" y2="1">
        <stop offset="0" stopColor="var(--accent)" stopOpacity="0.2" />
        <stop offset="1" stopColor="var(--accent)" stopOpacity="0.02" />
      </linearGradient>
      <path d={area} fill={`url(#${gradient})`} />
      <path d={line} className="rating-line" />
      {ticks.map((x) => (
        <path key={x} d={`M${x} ${FLOOR + 4}v5`} className="rating-tick" />
      ))}
      {dots.map(({ index, x, y }) => (
        <circle key={index} cx={x} cy={y} r={index === last ? 4.5 : 3.5} className="rating-dot" />
      ))}
      {dates.map(({ text, anchor, ...at }) => (
        <text key={at.x} {...at} textAnchor={anchor} className="rating-date">
          {text}
        </text>
      ))}
      {lit ? (
        <>
          <path d={`M${lit.x} 18V${FLOOR}`} className="rating-rule" />
          <circle cx={lit.x} cy={lit.y} r={5.5} className="rating-dot" data-lit />
          <Readout point={points[lit.index]!} spot={lit} width={width} />
        </>
      ) : (
        values.map(({ text, anchor, last, ...at }) => (
          <text key={at.x} {...at} textAnchor={anchor} className="rating-value" data-last={last || undefined}>
            {text}
          </text>
        ))
      )}
    </svg>
  )
}

function Readout({ point, spot, width }: { point: RatingPoint; spot: { x: number; y: number }; width: number }) {
  const { anchor, ...at } = readoutAt(spot, width)
  return (
    <text {...at} textAnchor={anchor} className="rating-value" data-last>
      {`${point.elo} · ${fmtDay(point.at)}`}
    </text>
  )
}
