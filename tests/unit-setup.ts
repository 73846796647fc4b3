import { afterEach } from 'vitest'
import { PATIENCE_MS } from './patience.ts'

// A page never runs without its bridge. This one serves nothing; a test that needs more calls `fakeBridge`.
globalThis.yelto = {}

if (typeof document !== 'undefined') {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })
  const { cleanup, configure } = await import('@testing-library/react')
  configure({ asyncUtilTimeout: PATIENCE_MS })
  afterEach(cleanup)
}
