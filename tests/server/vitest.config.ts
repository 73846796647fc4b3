import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['tests/server/**/*.test.ts'],
    globalSetup: 'tests/server/prepare.ts',
    testTimeout: 900_000,
    hookTimeout: 600_000,
  },
})
