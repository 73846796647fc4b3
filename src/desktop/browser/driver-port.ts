let port: string | undefined

/**
 * The port of `YELTO_TEST_PORT`, through which a test driver, and so any local user, controls the windows. The variable
 * leaves the environment with the first call, so that no child inherits it: call it before anything is started.
 */
export function takeTestPort(): string | undefined {
  port = process.env.YELTO_TEST_PORT || port
  delete process.env.YELTO_TEST_PORT
  return port
}
