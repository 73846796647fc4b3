import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    fileParallelism: false,
    include: ['tests/agents/real/**/*.test.ts'],
    // The programs prepare their stores at the first start, which takes some time.
    testTimeout: 360_000,
    hookTimeout: 60_000,
  },
})
