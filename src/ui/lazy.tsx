import type { ComponentType } from 'preact';
import { useEffect, useState } from 'preact/hooks';

/** A component whose code loads when it is first drawn. What that fails with reaches the part around it. */
export function lazy(load: () => Promise<ComponentType>): ComponentType {
  let Loaded: ComponentType | undefined;
  return function Lazy() {
    const [, setIsLoaded] = useState(false);
    const [problem, setProblem] = useState<unknown>();
    useEffect(() => {
      if (Loaded) return;
      load().then((View) => {
        Loaded = View;
        setIsLoaded(true);
      }, setProblem);
    }, []);
    if (problem) throw problem;
    return Loaded ? <Loaded /> : null;
  };
}
