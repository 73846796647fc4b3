import type { ComponentType } from 'react'
import { createRoot } from 'react-dom/client'
import { ErrorBoundary } from './error-boundary.tsx'

export function draw(View: ComponentType): void {
  const place = document.getElementById('root')
  if (!place) throw new Error('The document has no #root')
  createRoot(place).render(
    <ErrorBoundary>
      <View />
    </ErrorBoundary>,
  )
}
