import { afterEach } from 'vitest'

// A page never runs without its bridge. This one serves nothing; a test that needs more calls `fakeBridge`.
globalThis.yelto = {}

if (typeof document !== 'undefined') {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })
  const { cleanup } = await import('@testing-library/react')
  afterEach(cleanup)
}
