import { YIELDS_KEYBOARD } from '#pages/kit/keyboard'
import { ErrorBoundary } from '#pages/kit/ui'
import { type Layer, usePage } from '#pages/model/parts'

/** The layers of one place that the window shows at this moment. */
export function Layers({ shown }: { shown(layer: Layer): boolean }) {
  const layers = Object.entries(usePage().layers).filter(([, layer]) => shown(layer))
  return (
    <div className="page-layers" {...YIELDS_KEYBOARD}>
      {layers.map(([id, { View, failure }]) => (
        <ErrorBoundary key={id} silent={!failure} label={failure}>
          <View />
        </ErrorBoundary>
      ))}
    </div>
  )
}
