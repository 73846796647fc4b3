import './meter.css'

interface MeterProps {
  /** From 0 to 1; more fills it no further. */
  share: number
  /** For screen readers. */
  label: string
}

/** A thin bar that is filled in part, in the accent colour or that of `--meter`. */
export function Meter({ share, label }: MeterProps) {
  const percent = Math.min(100, Math.round(share * 100))
  return (
    // biome-ignore lint/a11y/useSemanticElements: the browser's own meter takes no theme
    <span className="ui-meter" role="meter" aria-label={label} aria-valuenow={percent}>
      <span style={{ transform: `translateX(${percent - 100}%)` }} />
    </span>
  )
}
