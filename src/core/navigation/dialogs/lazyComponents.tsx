/** Screens and dialogs that load when they are first needed, or while the browser is idle. */
import {
  type ComponentType,
  type FunctionComponent,
  type ReactNode,
  use,
  useEffect,
  useReducer,
  useState,
} from "react"
import { LazyBoundary } from "#model/i18n/LazyBoundary.tsx"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { HeldKeys } from "./HeldKeys.tsx"

// Preloading

type Loader = () => Promise<unknown>

const preloads: Loader[] = []
let isPreloading = false
const preloading = createStateStore({ hasBegun: false })

/** True once the browser has time for what nobody waits for. */
export const useHasPreloadingBegun = (): boolean =>
  useStateStore(preloading, ({ hasBegun }) => hasBegun)

export const registerPreload = (load: Loader): void => {
  preloads.push(load)
}

const runPreloads = () => {
  for (const load of preloads) {
    // A screen that could not be loaded is loaded again when it is opened, and reports then.
    void Promise.resolve()
      .then(load)
      .catch(() => {})
  }
  preloading.setState({ hasBegun: true })
}

/** Once the first note is on the screen. */
export const startPreloading = (): void => {
  if (isPreloading) return
  isPreloading = true
  if (typeof requestIdleCallback === "function") requestIdleCallback(runPreloads, { timeout: 5000 })
  else setTimeout(runPreloads, 2000)
}

// Lazy components

interface LazyModule<Props> {
  /** Everyone gets the same promise. */
  readonly load: () => Promise<ComponentType<Props>>
  /** Once a promise has failed, the next call of `load` tries again. */
  readonly forgetFailure: (promise: Promise<ComponentType<Props>>) => Promise<void>
  readonly preload: () => Promise<void>
  readonly loaded: () => ComponentType<Props> | null
  leftText: string
}

interface LazyOptions {
  /** Not before it is opened, for what many people never open. */
  readonly onDemand?: boolean
}

const lazyModule = <Props,>(
  loader: () => Promise<ComponentType<Props>>,
  { onDemand = false }: LazyOptions = {},
): LazyModule<Props> => {
  let pending: Promise<ComponentType<Props>> | null = null
  let component: ComponentType<Props> | null = null
  const load = () => {
    pending ??= loader()
    return pending
  }
  const forgetFailure = async (promise: Promise<ComponentType<Props>>) => {
    try {
      component = await promise
    } catch {
      if (pending === promise) pending = null
    }
  }
  const preload = () => forgetFailure(load())
  if (!onDemand) registerPreload(preload)
  return { load, forgetFailure, preload, loaded: () => component, leftText: "" }
}

interface AwaitedProps<Props> {
  readonly component: Promise<ComponentType<Props>>
  readonly props: Props
}

const Awaited = <Props,>({ component, props }: AwaitedProps<Props>) => {
  const Component = use(component)
  // A component's props may be anything, which the types of JSX cannot say.
  return <Component {...(props as Props & object)} />
}

type Fallback<Props> = ReactNode | ((props: Props) => ReactNode)

/**
 * React may draw several times before anything is on the screen, and must meet the same failure each
 * time, or it would load without end. So a failure is forgotten only by a view that is there.
 */
const lazyView =
  <Props,>(
    { load, forgetFailure }: LazyModule<Props>,
    fallback?: Fallback<Props>,
    isFloating = false,
  ) =>
  (props: Props) => {
    const [, drawAgain] = useReducer((count: number) => count + 1, 0)
    const component = load()
    useEffect(() => void forgetFailure(component), [component])
    return (
      <LazyBoundary
        drawAgain={drawAgain}
        fallback={typeof fallback === "function" ? fallback(props) : fallback}
        isFloating={isFloating}
      >
        <Awaited component={component} props={props} />
      </LazyBoundary>
    )
  }

export const lazyComponent = <Props,>(
  loader: () => Promise<ComponentType<Props>>,
  fallback?: ReactNode,
  options?: LazyOptions,
): ComponentType<Props> => lazyView(lazyModule(loader, options), fallback)

interface TypedOption {
  /** Keys are for it as soon as it is opened; until it is there they are held. */
  readonly typed?: boolean
}

/**
 * What is opened after the module has loaded is there at once, without a flash of the fallback. What
 * shows beside the first note loads unasked, `after` something that needs the connection more.
 */
export const lazyComponentKeepLoaded = <Props,>(
  loader: () => Promise<ComponentType<Props>>,
  fallback?: Fallback<Props>,
  { after, typed = false }: TypedOption & { readonly after?: Promise<unknown> } = {},
): FunctionComponent<Props> => {
  const module = lazyModule(loader)
  void after?.then(module.preload)
  const View = lazyView(module, fallback)
  return props => {
    // Not changed later on, since that would draw the component anew and lose its state.
    const [Shown, setShown] = useState(() => module.loaded() ?? (typed ? null : View))
    if (Shown) return <Shown {...(props as Props & object)} />
    return <HeldKeys module={module} show={() => setShown(() => module.loaded() ?? View)} />
  }
}

/** Loads when it is first opened and stays from then on, so that a dialog can close gracefully. */
export const lazyWhenOpened = <Props,>(
  loader: () => Promise<ComponentType<Props>>,
  useIsOpen: () => boolean,
  { typed = false, close }: TypedOption & { readonly close?: () => void } = {},
): ComponentType<Props> => {
  const module = lazyModule(loader)
  const View = lazyView(module, null, true)
  return props => {
    const isOpen = useIsOpen()
    const [Shown, setShown] = useState<ComponentType<Props> | null>(null)
    const show = () => setShown(() => module.loaded() ?? View)
    if (Shown) return <Shown {...(props as Props & object)} />
    if (!isOpen) return null
    if (typed && !module.loaded())
      return <HeldKeys isDialog module={module} show={show} close={close} />
    show()
    return null
  }
}

/** How long after a failure what nobody has asked for is tried again. */
const quietRetryDelay = 5000

/**
 * For what is there without being opened: nobody waits for it, so a failure shows nothing, and it comes
 * once the server answers again.
 */
export const lazyInBackground = <Props,>(
  loader: () => Promise<ComponentType<Props>>,
  useIsWanted = useHasPreloadingBegun,
): ComponentType<Props> => {
  const { preload, loaded } = lazyModule(loader)
  return props => {
    const isWanted = useIsWanted()
    const [Loaded, setLoaded] = useState(loaded)
    useEffect(() => {
      if (!isWanted || Loaded) return
      let timer: ReturnType<typeof setTimeout> | undefined
      let isGone = false
      const tryLoading = async () => {
        await preload()
        if (isGone) return
        if (loaded()) setLoaded(loaded)
        else timer = setTimeout(tryLoading, quietRetryDelay)
      }
      void tryLoading()
      return () => {
        isGone = true
        clearTimeout(timer)
      }
    }, [isWanted, Loaded])
    return Loaded && <Loaded {...(props as Props & object)} />
  }
}

/**
 * The screen of a route. The router waits for `preload` before it leaves the previous screen. Its own
 * lazy component would reload the page when a module is gone, with whatever is not saved yet.
 */
export const lazyRoute = <Name extends string>(
  loader: () => Promise<{ readonly [Export in Name]: ComponentType }>,
  exportName: Name,
): (() => ReactNode) & { readonly preload: () => Promise<void> } => {
  const module = lazyModule(async () => (await loader())[exportName])
  const View = lazyView(module)
  return Object.assign(() => <View />, { preload: module.preload })
}
