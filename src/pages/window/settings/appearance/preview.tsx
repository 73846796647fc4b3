import { Icon, type IconName } from '#pages/kit/icons'
import { useBackgroundStyle } from '#pages/model/backgrounds'
import './preview.css'

interface PreviewProps {
  background: string
  dim: number
  blur: number
  opacity: number
  /** Of the buttons in the title bar. */
  icons: readonly IconName[]
  gauges: boolean
  voice: boolean
}

const PANES = ['left', 'right']
const CHIPS = ['first', 'second', 'third', 'fourth']

/** The window in small, to see what a change does. */
export function AppearancePreview({ background, dim, blur, opacity, icons, gauges, voice }: PreviewProps) {
  const backdrop = useBackgroundStyle(background, dim, blur)
  return (
    <div className="preview" aria-hidden="true">
      <div className="preview-sidebar">
        {CHIPS.map((chip) => (
          <span key={chip} />
        ))}
      </div>
      <div className="preview-window">
        <div className="preview-header">
          <span className="preview-name" />
          {gauges && <span className="preview-gauge" />}
          {voice && <Icon name="mic" size={12} />}
          {icons.map((icon, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two buttons may share an icon
            <Icon key={place} name={icon} size={12} />
          ))}
          <Icon name="more" size={12} />
        </div>
        <div className="preview-panes backdrop" style={backdrop}>
          {PANES.map((pane) => (
            <div key={pane} style={{ '--pane-alpha': opacity } as React.CSSProperties}>
              <span className="preview-head" />
              <span style={{ width: '70%' }} />
              <span style={{ width: '45%' }} />
              <span style={{ width: '58%' }} />
            </div>
          ))}
        </div>
      </div>
    </div>
  )
}
