import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['tests/server/**/*.test.ts'],
    // The first run fetches Docker and makes its images.
    testTimeout: 300_000,
    hookTimeout: 600_000,
  },
})
