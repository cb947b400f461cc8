import { type ReactNode, useEffect, useRef } from 'react';
import './page-foot.css';

/** What stays in sight at the lower edge of the window. It never covers the field in which the seller types. */
export function PageFoot({ children }: { children: ReactNode }) {
  const foot = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = foot.current;
    const page = element?.closest('main');
    if (!element || !page) return;
    // A notice has come, or the window is smaller now.
    const observer = new ResizeObserver(() => {
      const field = document.activeElement;
      if (!field || element.contains(field) || !element.parentElement?.contains(field)) return;
      const isCovered = field.getBoundingClientRect().bottom > element.getBoundingClientRect().top;
      if (isCovered) field.scrollIntoView({ block: 'nearest' });
    });
    observer.observe(element);
    observer.observe(page);
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={foot} className="page-foot">
      {children}
    </div>
  );
}
