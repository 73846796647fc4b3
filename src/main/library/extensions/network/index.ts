export { extensionRequest } from './request.ts'
export { authorizeExtension } from './sign-in.ts'
