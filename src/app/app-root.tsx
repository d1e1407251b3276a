export function App() {
  return <h1 className="p-8 text-2xl font-semibold">Brambleport</h1>;
}
