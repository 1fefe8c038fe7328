import { Component, type ErrorInfo, type ReactNode } from 'react';
import { Button } from './buttons.tsx';
import styles from './error-boundary.module.css';

interface ErrorBoundaryProps {
  fallback?: (error: Error, reset: () => void) => ReactNode;
  children?: ReactNode;
}

/** Lets one part of the screen fail alone. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { error: Error | null }> {
  override state: { error: Error | null } = { error: null };

  static getDerivedStateFromError(thrown: unknown): { error: Error } {
    return { error: thrown instanceof Error ? thrown : new Error(String(thrown)) };
  }

  override componentDidCatch(error: unknown, details: ErrorInfo): void {
    console.error('[error-boundary]', error, details.componentStack);
  }

  private readonly reset = () => this.setState({ error: null });

  override render(): ReactNode {
    const { error } = this.state;
    if (!error) return this.props.children;
    if (this.props.fallback) return this.props.fallback(error, this.reset);
    return (
      <div className={styles.failure} role="alert">
        <span>{error.message || 'Something went wrong.'}</span>
        <Button tone="default" size="sm" onClick={this.reset}>
          Reload
        </Button>
      </div>
    );
  }
}
