import { YIELDS_KEYBOARD } from '#pages/terminal'
import { ErrorBoundary } from '#pages/workspaces/chrome'
import { page } from './page.ts'
import type { Layer } from './page-part.ts'

/** The layers of one place that the window shows at this moment. */
export const Layers = ({ shown }: { shown(layer: Layer): boolean }) => (
  <div className="page-layers" {...YIELDS_KEYBOARD}>
    {page.layers.map((layer, index) => {
      const { View, failure } = layer
      return (
        shown(layer) && (
          // biome-ignore lint/suspicious/noArrayIndexKey: the table never changes
          <ErrorBoundary key={index} silent={!failure} label={failure}>
            <View />
          </ErrorBoundary>
        )
      )
    })}
  </div>
)
