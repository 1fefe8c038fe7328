import { Component, type ErrorInfo, type ReactNode } from 'react';
import { shallow } from 'zustand/shallow';
import { Button } from './buttons.tsx';
import { classes } from './classes.ts';
import styles from './error-boundary.module.css';

interface ErrorBoundaryProps {
  /** What the part is drawn from. When one of these changes, a part that has failed is tried again. */
  data?: readonly unknown[];
  /** The same for a part that reads a store by itself. The store is heard only while the part is down. */
  store?: { subscribe(onChange: () => void): () => void };
  /** For the note that stands in the part's place. */
  className?: string;
  fallback?: (error: Error, reset: () => void) => ReactNode;
  children?: ReactNode;
}

/** Lets one part of the screen fail alone. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { error: Error | null }> {
  override state: { error: Error | null } = { error: null };
  private stopHearing: (() => void) | undefined;

  static getDerivedStateFromError(thrown: unknown): { error: Error } {
    return { error: thrown instanceof Error ? thrown : new Error(String(thrown)) };
  }

  override componentDidCatch(error: unknown, details: ErrorInfo): void {
    console.error('[error-boundary]', error, details.componentStack);
  }

  override componentDidMount(): void {
    this.hearStore();
  }

  override componentDidUpdate(before: ErrorBoundaryProps, { error }: { error: Error | null }): void {
    this.hearStore();
    // Not for the very change that it has just failed on.
    if (error && this.state.error && !shallow(before.data, this.props.data)) this.reset();
  }

  override componentWillUnmount(): void {
    this.stopHearing?.();
  }

  private hearStore(): void {
    this.stopHearing?.();
    this.stopHearing = this.state.error ? this.props.store?.subscribe(this.reset) : undefined;
  }

  private readonly reset = () => this.setState({ error: null });

  override render(): ReactNode {
    const { error } = this.state;
    if (!error) return this.props.children;
    if (this.props.fallback) return this.props.fallback(error, this.reset);
    return (
      <div className={classes(styles.failure, this.props.className)} role="alert">
        <span>{error.message || 'Something went wrong.'}</span>
        <Button tone="default" size="sm" onClick={this.reset}>
          Reload
        </Button>
      </div>
    );
  }
}
