/** Settings of this process that change how a script runtime works; a child that runs a script starts without them. */
const RUNTIME_SETTINGS = ['NODE_OPTIONS', 'NODE_PATH', 'NAPI_RS_NATIVE_LIBRARY_PATH']

export function scriptEnvironment(environment: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(environment).filter(([name]) => !RUNTIME_SETTINGS.includes(name)))
}
